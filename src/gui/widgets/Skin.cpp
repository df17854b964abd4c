#include "gui/widgets/Skin.h"

#include <map>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include <wx/filename.h>
#include <wx/image.h>
#include <wx/intl.h>
#include <wx/log.h>
#include <wx/mstream.h>
#include <wx/stdpaths.h>
#include <wx/wfstream.h>
#include <wx/zipstrm.h>

#include "app/ProgramPaths.h"
#include "libs/common/ByteOrder.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"

namespace {

using Images = std::map<std::string, wxImage>;

struct Skin {
	std::optional<Images> images; ///< of the skin in use
	/// By name and size. Empty where the skin has no such picture.
	std::map<std::pair<std::string, int>, wxBitmapBundle> made;
	wxString unreadable; ///< the file of the skin, when the user knows that it can't be read
};

Skin& GetSkin()
{
	static Skin skin;
	return skin;
}

wxString GetSkinFile(const wxString& name)
{
	wxString file;
	if (name.StartsWith("User:", &file)) {
		return wxFileName(GetConfigDir() + "skins", file).GetFullPath();
	}
	if (name.StartsWith("System:", &file)) {
		return wxFileName(wxStandardPaths::Get().GetDataDir() + "/skins", file).GetFullPath();
	}
	return name;
}

/// A picture of some hundred bytes may say that it has a side of 10,000 pixels.
bool IsSmall(std::span<const uint8_t> png)
{
	constexpr std::size_t WIDTH = 16; // where it stands; the height follows
	constexpr uint64_t MAX_SIDE = 256;
	return png.size() >= WIDTH + 8 && LoadBigEndian(png.subspan(WIDTH, 4)) <= MAX_SIDE &&
	       LoadBigEndian(png.subspan(WIDTH + 4, 4)) <= MAX_SIDE;
}

wxImage ReadImage(wxInputStream& file)
{
	std::vector<uint8_t> content(std::size_t{256} << 10);
	content.resize(file.Read(content.data(), content.size()).LastRead());
	wxImage image;
	if (IsSmall(content)) {
		wxMemoryInputStream input(content.data(), content.size()); // images are read to and fro
		image.LoadFile(input, wxBITMAP_TYPE_PNG);
	}
	return image;
}

/// Users have their skins from strangers.
Images ReadImages(wxInputStream& file)
{
	constexpr std::size_t MAX_IMAGES = 200;
	const wxLogNull noMessageBoxes;
	Images images;
	wxZipInputStream zip(file);
	while (const std::unique_ptr<wxZipEntry> entry{zip.GetNextEntry()}) {
		wxString name;
		if (images.size() < MAX_IMAGES && entry->GetName().EndsWith(".png", &name)) {
			images[name.utf8_string()] = ReadImage(zip);
		}
	}
	return images;
}

wxBitmapBundle MakeBundle(const wxImage& image, int size)
{
	const auto scale = [&](int wanted) {
		return wxBitmap(image.Scale(wanted, wanted, wxIMAGE_QUALITY_HIGH));
	};
	return wxBitmapBundle::FromBitmaps(scale(size), scale(2 * size));
}

wxBitmapBundle MakePicture(const Images& images, const std::string& name, int size)
{
	const auto found = images.find(name);
	if (found == images.end()) {
		AddLogLine("Warning: Can't load icon for " + wxString::FromUTF8(name));
		return {};
	}
	if (!found->second.IsOk()) {
		AddLogLine("Warning: Error loading icon for " + wxString::FromUTF8(name));
		return {};
	}
	return MakeBundle(found->second, size);
}

} // namespace

void UseSkin(const wxString& name)
{
	const wxString known = std::exchange(GetSkin(), {}).unreadable;
	// Older programs stored the choice as it was shown.
	if (name.empty() || name == "- default -" || name == _("- default -")) {
		return;
	}
	const wxString path = GetSkinFile(name);
	const auto tellOnce = [&](const wxString& text) {
		GetSkin().unreadable = path;
		if (path != known) {
			AddLogLine(CFormat(text) % path, LOG_CRITICAL);
		}
	};
	if (!wxFileName::FileExists(path)) {
		tellOnce(_("Skin directory '%s' does not exist"));
		return;
	}
	wxFFileInputStream file(path);
	if (!file.IsOk()) {
		tellOnce(_("WARNING: Unable to open skin file '%s' for read"));
		return;
	}
	if (wxImage::FindHandler(wxBITMAP_TYPE_PNG) == nullptr) {
		wxImage::AddHandler(new wxPNGHandler);
	}
	GetSkin().images = ReadImages(file);
}

wxBitmapBundle GetSkinPicture(const std::string& name, int size)
{
	Skin& skin = GetSkin();
	if (!skin.images) {
		return {};
	}
	const auto [made, isNew] = skin.made.try_emplace({name, size});
	if (isNew) {
		made->second = MakePicture(*skin.images, name, size);
	}
	return made->second;
}
