/*
 * Hands out random numbers from a Crypto++ generator that each thread creates at its first call,
 * so callers share no state.
 */
#include "libs/common/RandomPool.h"

#include <limits>

#include <cryptopp/osrng.h>

CryptoPP::RandomNumberGenerator& GetRandomPool()
{
	thread_local CryptoPP::AutoSeededRandomPool pool(false, 32);
	return pool;
}

void FillRandom(std::span<uint8_t> data)
{
	GetRandomPool().GenerateBlock(data.data(), data.size());
}

uint8_t GetRandomUint8()
{
	return GetRandomPool().GenerateByte();
}

uint16_t GetRandomUint16()
{
	return static_cast<uint16_t>(GetRandomPool().GenerateWord32(0, std::numeric_limits<uint16_t>::max()));
}

uint32_t GetRandomUint32()
{
	return GetRandomPool().GenerateWord32();
}

uint64_t GetRandomUint64()
{
	// Widened before the shift, as 32 bits can't be shifted by 32.
	const uint64_t high = GetRandomUint32();
	return high << 32U | GetRandomUint32();
}
