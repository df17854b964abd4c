#include "gui/list/RowStore.h"
