/*
 * Finds a file's type by its extension and gives the names and numbers that belong to the type.
 * GetFileType looks the extension up in a table; the type then selects a row in NamesOf, and that
 * row's index selects the text in GetFileTypeDescriptionByIndex. Numbers outside these tables are
 * treated as 0, the entry for any type.
 */
#include "data/FileTypes.h"

#include <array>
#include <sstream>
#include <string>
#include <unordered_map>

#include <wx/intl.h>

#include "libs/common/Path.h"

namespace {

/// Every known extension, in lower case.
class FileTypeTable {
public:
	// Write new extensions in lower case and without a dot, since Find compares them exactly.
	// White space separates them, so line breaks and indentation in the lists don't matter.
	FileTypeTable()
	{
		Add(FILETYPE_AUDIO, R"(
			669 aac ac3 aif aifc aiff amf amr ams ape au aud audio cda dbm dmf dsm dts far flac it
			m1a m2a m4a mdl med mid midi mka mod mol mp1 mp2 mp3 mpa mpc mpp mtm nst ogg okt opus psm ptm
			ra rmi s3m snd stm ult umx wav wma wow xm
		)");
		Add(FILETYPE_VIDEO, R"(
			3g2 3gp 3gp2 3gpp asf amv avi bik divx dvr-ms flc fli flic flv hdmov ifo m1v m2t m2ts
			m2v m4b m4v mkv mov movie mp1v mp2v mp4 mpe mpeg mpg mps mpv mpv1 mpv2 ogm ogv pva qt
			ram ratdvd rm rmm rmvb rv rv9 smil smk swf tp ts vid video vivo vob vp6 webm wm wmv xvid
		)");
		Add(FILETYPE_IMAGE, R"(
			bmp dcx emf gif ico jfif jpe jpeg jpg pct pcx pic pict png psd psp tga tif tiff wbmp
			webp wmf wmp xif xpm
		)");
		Add(FILETYPE_PROGRAM, R"(
			bat cmd com exe hta js jse msc vbe vbs wsf wsh
		)");
		Add(FILETYPE_DOCUMENT, R"(
			azw azw3 chm css diz djvu doc docx dot epub fb2 hlp htm html mobi nfo odp ods odt otp ott
			ots pdf pps ppt pptx ps rtf stc sti stw sxc sxi sxw text txt wri xls xlsx xlt xml
		)");
		Add(FILETYPE_ARCHIVE, R"(
			7z ace alz arc arj bz2 cab cbr cbt cbz gz hqx lha lzh msi pak par par2 rar sea sit sitx
			tar tbz2 tgz uc2 xpi z zip zoo
		)");
		Add(FILETYPE_CDIMAGE, R"(
			bin bwa bwi bws bwt ccd cue dmg dmz img iso mdf mds nrg sub toast
		)");
	}

	[[nodiscard]] FileType Find(const std::string& extension) const
	{
		const auto found = m_types.find(extension);
		return found == m_types.end() ? FILETYPE_ANY : found->second;
	}

private:
	void Add(FileType type, const char* extensions)
	{
		std::istringstream words(extensions);
		for (std::string extension; words >> extension;) {
			// Keeps the first entry: an extension that stands in two lists has the type of the
			// list added first.
			m_types.emplace(extension, type);
		}
	}

	std::unordered_map<std::string, FileType> m_types;
};

// What one FileType is called in different places. The index is a position in the list of
// descriptions, not the value of the type.
struct TypeNames {
	const char* shortName;
	const char* searchTerm;
	unsigned networkValue;
	unsigned index;
};

const TypeNames& NamesOf(unsigned type)
{
	// The rows must stand in the order of the FileType values, which select them. The last column
	// must fit the order of TEXTS below: audio is type 1 but has place 2 there.
	static constexpr std::array<TypeNames, 8> NAMES{{
	    {"", "", 0, 0},
	    {"Audio", "Audio", 1, 2},
	    {"Video", "Video", 2, 1},
	    {"Image", "Image", 3, 5},
	    {"Pro", "Pro", 4, 7},
	    {"Doc", "Doc", 5, 6},
	    {"Arc", "Pro", 4, 3},
	    {"Iso", "Pro", 4, 4},
	}};
	return NAMES[type < NAMES.size() ? type : 0];
}

} // namespace

FileType GetFileType(const CPath& file)
{
	// Built at the first call and only read afterwards, so all later calls share it.
	static const FileTypeTable table;
	std::string extension = file.GetExt().utf8_string();
	for (char& character : extension) {
		// Changes ASCII letters alone, whatever the locale. That is enough, because the table
		// holds no others, and it leaves the bytes of longer UTF-8 characters intact.
		if (character >= 'A' && character <= 'Z') {
			character = static_cast<char>(character - 'A' + 'a');
		}
	}
	return table.Find(extension);
}

wxString GetFileTypeShortName(const CPath& file)
{
	return NamesOf(GetFileType(file)).shortName;
}

wxString GetFileTypeSearchTerm(unsigned type)
{
	return NamesOf(type).searchTerm;
}

unsigned GetNetworkFileTypeValue(unsigned type)
{
	return NamesOf(type).networkValue;
}

unsigned GetFileTypeIndex(const CPath& file)
{
	return NamesOf(GetFileType(file)).index;
}

// For "song.MP3" the extension becomes "mp3", the type is 1, its index 2 and the text "Audio".
wxString GetFileTypeDescription(const CPath& file, bool translated)
{
	return GetFileTypeDescriptionByIndex(GetFileTypeIndex(file), translated);
}

wxString GetFileTypeDescriptionByIndex(unsigned index, bool translated)
{
	// wxTRANSLATE only marks the texts for the catalogue. They are translated at each call, so the
	// language in use at that time counts.
	static constexpr std::array<const char*, 8> TEXTS{
	    wxTRANSLATE("Any"),
	    wxTRANSLATE("Videos"),
	    wxTRANSLATE("Audio"),
	    wxTRANSLATE("Archives"),
	    wxTRANSLATE("CD-Images"),
	    wxTRANSLATE("Pictures"),
	    wxTRANSLATE("Texts"),
	    wxTRANSLATE("Programs"),
	};
	const char* text = TEXTS[index < TEXTS.size() ? index : 0];
	return translated ? wxGetTranslation(text) : wxString(text);
}
