#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

class CFileDataIO;
class CKnownFile;
struct OfferReader;

/// A list of files as others read it. Made once, it can go to many, and to each as much of it as he may have.
class CFileOffer {
public:
	/// No file takes fewer bytes.
	static constexpr std::size_t MIN_FILE_SIZE = 30;

	/// @param maxSize bytes; the files that don't fit are left out, and those that the reader can't handle
	CFileOffer(const std::vector<CKnownFile*>& files, const OfferReader& reader, std::size_t maxSize);

	/// Writes a count and then the files, as many as fit.
	void Write(CFileDataIO& out, std::size_t maxSize) const;

private:
	std::vector<uint8_t> m_files;
	std::vector<std::size_t> m_ends; ///< where each of them ends
};
