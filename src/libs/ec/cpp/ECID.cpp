#include "libs/ec/cpp/ECID.h"

#include <atomic>

#include "libs/common/RandomPool.h"

uint32_t CECID::MakeNumber()
{
	static std::atomic<uint32_t> last{GetRandomUint32() / 2}; // the other half lasts for years
	return ++last;
}
