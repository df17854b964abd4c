#include "gui/mirror/Mirror.h"
