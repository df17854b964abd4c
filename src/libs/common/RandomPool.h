#pragma once

#include <cstdint>
#include <span>

namespace CryptoPP {
class RandomNumberGenerator;
}

// Random numbers that nobody can foresee. Every thread draws from a generator of its own.

/// The calling thread's generator, for the operations of the cipher library.
[[nodiscard]] CryptoPP::RandomNumberGenerator& GetRandomPool();

/// Much faster than byte by byte.
void FillRandom(std::span<uint8_t> data);

[[nodiscard]] uint8_t GetRandomUint8();
[[nodiscard]] uint16_t GetRandomUint16();
[[nodiscard]] uint32_t GetRandomUint32();
[[nodiscard]] uint64_t GetRandomUint64();
