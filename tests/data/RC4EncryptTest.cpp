/*
 * Checks a buffer that collects plain bytes, encrypts them with RC4 and hands them over. The calls
 * go in the order SetKey, Append, Encrypt, Detach; the key stays in use for the next content, and
 * FullReset has to come before another SetKey.
 */
#include "data/RC4Encrypt.h"

#include <stdexcept>

#include <gtest/gtest.h>

#include "libs/common/MD5Sum.h"
#include "support/Asserts.h"
#include "support/Mutate.h"

namespace {

std::vector<uint8_t> Encrypted(CRC4EncryptableBuffer& buffer, const std::vector<uint8_t>& plain)
{
	buffer.Append(plain.data(), static_cast<uint32_t>(plain.size()));
	buffer.Encrypt();
	return buffer.Detach();
}

} // namespace

TEST(RC4Encrypt, TheKeyStreamGoesOnFromOneContentToTheNext)
{
	const MD5Sum key(wxString("key"));
	CRC4EncryptableBuffer sender;
	sender.SetKey(key);
	std::vector<uint8_t> received = Encrypted(sender, BytesOf("first"));
	// No new key is set, so this content meets the key stream five bytes further on, after
	// "first".
	const std::vector<uint8_t> second = Encrypted(sender, BytesOf("second"));
	received.insert(received.end(), second.begin(), second.end());
	EXPECT_NE(received, BytesOf("firstsecond"));

	CRC4EncryptableBuffer receiver;
	receiver.SetKey(key, true);
	// Null pointers only move the key stream on. The sender's SetKey skipped 1024 bytes, but
	// passing true kept the receiver at the start, so it has to catch up here. Encrypting a second
	// time with the same stream then gives the plain text.
	receiver.RC4Crypt(nullptr, nullptr, 1024); // what the sender has left out
	EXPECT_EQ(Encrypted(receiver, received), BytesOf("firstsecond"));
}

TEST(RC4Encrypt, TheCipherIsTheStandardOne)
{
	// from an independent implementation, for the MD5 digest of "abc" as key
	CRC4EncryptableBuffer buffer;
	buffer.SetKey(MD5Sum(wxString("abc")), true);
	// Zeros encrypt to the bare key stream, since XOR with 0 changes nothing.
	EXPECT_EQ(Encrypted(buffer, std::vector<uint8_t>(8)),
	    (std::vector<uint8_t>{0x2B, 0xE4, 0xE9, 0xC0, 0x30, 0x84, 0x82, 0xEA}));
}

TEST(RC4Encrypt, MisuseIsRefused)
{
	const MD5Sum key(wxString("key"));
	CRC4EncryptableBuffer buffer;
	buffer.Append(key.GetRawHash().data(), 3);
	EXPECT_THROW(buffer.Encrypt(), std::runtime_error);
	buffer.SetKey(key);
	EXPECT_THROW(buffer.SetKey(key), std::runtime_error);
	buffer.Encrypt();
	EXPECT_THROW(buffer.Append(key.GetRawHash().data(), 3), std::runtime_error);
	EXPECT_NE(TakeLastAssertion(), "");
	buffer.FullReset();
	EXPECT_NO_THROW(buffer.SetKey(key));
}
