#include "daemon/transfers/uploads/UploadQueue.h"

void CUploadQueue::AddUpNextClient() {}
