/*
 * Turns names such as "globe plug-low:red" into bitmaps. A request goes first to the skin in use,
 * by a table that pairs picture and size with a skin's own name. Otherwise the SVG shapes of the
 * names are cut out of the built-in files, recoloured by tone, joined in one 16 by 16 drawing and
 * rasterised at the wanted size and at twice that. Drawn bundles stay in a map by names and size,
 * while the window icons pass by both skin and map.
 */
#include "gui/widgets/Pictures.h"

#include <algorithm>
#include <map>
#include <sstream>
#include <string_view>

#include <wx/bitmap.h>
#include <wx/image.h>

#include "gui/widgets/Skin.h"

namespace {

struct PictureFile {
	std::string_view name;
	std::string_view svg;
};

constexpr PictureFile FILES[] = {
#include "PictureFiles.inc"
};

struct Tone {
	std::string_view name;
	// Both colours have to be spelt as in the files, since a tone is applied by replacing text.
	std::string_view line;
	std::string_view filling;
};

/// The first is that of the files.
constexpr Tone TONES[] = {
    {"blue", "#2f7fd6", "#c5dffa"},
    {"green", "#2e9b4f", "#c3ebcd"},
    {"red", "#d8433b", "#f9cfcb"},
    {"orange", "#d97a16", "#fcdcb4"},
    {"yellow", "#b98a00", "#fbe58f"},
    {"grey", "#808588", "#e4e7e9"},
};

struct SkinFile {
	std::string_view picture;
	int size;
	const char* name;
};

/// What a skin may have instead of a picture.
constexpr SkinFile SKIN_FILES[] = {
    {"connect", 32, "Toolbar_Connect"},
    {"stop:grey", 32, "Toolbar_Connecting"},
    {"stop:red", 32, "Toolbar_Disconnect"},
    {"network", 32, "Toolbar_Network"},
    {"reload:orange", 32, "Toolbar_Transfers"},
    {"search", 32, "Toolbar_Search"},
    {"cabinet", 32, "Toolbar_Shared"},
    {"figure", 32, "Toolbar_Messages"},
    {"clock", 32, "Toolbar_Stats"},
    {"tools", 32, "Toolbar_Prefs"},
    {"help", 32, "Toolbar_About"},
    {"face-happy", 16, "Client_Transfer"},
    {"face-calling", 16, "Client_Connecting"},
    {"face-waiting", 16, "Client_OnQueue"},
    {"face-sad", 16, "Client_A4AFNoNeededPartsQueueFull"},
    {"help:grey", 16, "Client_StatusUnknown"},
    {"mark-plus", 16, "Client_ExtendedProtocol"},
    {"mark-check", 16, "Client_SecIdent"},
    {"mark-cross", 16, "Client_BadGuy"},
    {"mark-star", 16, "Client_CreditsYellow"},
    {"mark-key", 16, "Client_Encrypted"},
    {"friend", 16, "Client_Friend"},
    {"software-p", 16, "Client_Pelda"},
    {"software-m", 16, "Client_mlDonkey"},
    {"software-h", 16, "Client_eDonkeyHybrid"},
    {"emblem", 16, "Client_Orvex"},
    {"software-l", 16, "Client_lphant"},
    {"software-s", 16, "Client_Shareaza"},
    {"software-z", 16, "Client_Zindo"},
    {"software-unknown", 16, "Client_Unknown"},
    {"rating-invalid", 16, "Client_InvalidRatingOnFile"},
    {"rating-poor", 16, "Client_PoorRatingOnFile"},
    {"rating-fair", 16, "Client_FairRatingOnFile"},
    {"info:green", 16, "Client_GoodRatingOnFile"},
    {"rating-excellent", 16, "Client_ExcellentRatingOnFile"},
    {"notepad", 16, "Client_CommentOnly"},
};

// Only a whole request matches, in exactly this size: "search" at 32 does, "search" at 16 doesn't.
// An empty bundle tells the caller to draw the picture itself.
wxBitmapBundle GetFromSkin(std::string_view picture, int size)
{
	const auto* file = std::ranges::find_if(
	    SKIN_FILES, [&](const SkinFile& entry) { return entry.picture == picture && entry.size == size; });
	return file == std::end(SKIN_FILES) ? wxBitmapBundle() : GetSkinPicture(file->name, size);
}

void ReplaceAll(std::string& text, std::string_view from, std::string_view to)
{
	// The search goes on behind the inserted text, so it ends even if that contains what is looked
	// for.
	for (std::size_t at = text.find(from); at != std::string::npos; at = text.find(from, at + to.size())) {
		text.replace(at, from.size(), to);
	}
}

/// The shapes of one picture, without the element around them.
std::string GetShapes(const std::string& name)
{
	// Without a tone this is npos, and substr then takes the whole name.
	const std::size_t colon = name.find(':');
	const auto* file = std::ranges::find(FILES, std::string_view(name).substr(0, colon), &PictureFile::name);
	wxCHECK_MSG(file != std::end(FILES), {}, "No such picture: " + name);
	// From behind the first ">" up to the last "<": "<svg><path/></svg>" leaves "<path/>". So the
	// outer element has to be the first thing in a file, with nothing after its end tag.
	const std::size_t begin = file->svg.find('>') + 1;
	std::string shapes(file->svg.substr(begin, file->svg.rfind('<') - begin));
	if (colon != std::string::npos) {
		const auto* tone = std::ranges::find(TONES, std::string_view(name).substr(colon + 1), &Tone::name);
		wxCHECK_MSG(tone != std::end(TONES), {}, "No such tone: " + name);
		ReplaceAll(shapes, TONES[0].line, tone->line);
		ReplaceAll(shapes, TONES[0].filling, tone->filling);
	}
	return shapes;
}

wxBitmap Rasterise(const std::string& svg, int size)
{
	const wxSize square(size, size);
	wxImage image = wxBitmapBundle::FromSVG(svg.c_str(), square).GetBitmap(square).ConvertToImage();
	unsigned char* colour = image.GetData();
	// Three colour bytes share one alpha value, hence i / 3. With alpha 128, a colour byte of 100
	// becomes 100 * 255 / 128 = 199. Fully transparent pixels are left out, as they would divide
	// by zero, and rounding may not go past 255.
	for (int i = 0; i < 3 * size * size; ++i) {
		// On GTK the toolkit darkens what is half transparent: undo that.
		if (const int alpha = image.GetAlpha()[i / 3]; alpha != 0) {
			colour[i] = static_cast<unsigned char>(std::min(255, colour[i] * 255 / alpha));
		}
	}
	return wxBitmap(image);
}

} // namespace

wxBitmapBundle GetPicture(const std::string& names, int size)
{
	// Asked before the map at each call, so that another skin shows at once and what was drawn
	// earlier needn't be thrown away.
	if (const wxBitmapBundle other = GetFromSkin(names, size); other.IsOk()) {
		return other;
	}
	static std::map<std::pair<std::string, int>, wxBitmapBundle> made;
	// A new key starts with an empty bundle, which isn't OK and so gets drawn below.
	wxBitmapBundle& picture = made[{names, size}];
	if (!picture.IsOk()) {
		picture = DrawPicture(GetPictureFile(names), size);
	}
	return picture;
}

wxIconBundle GetWindowIcons()
{
	wxIconBundle icons;
	for (const int size : {16, 32, 48, 128}) {
		wxIcon icon;
		icon.CopyFromBitmap(DrawPicture(GetPictureFile("emblem"), size).GetBitmap(wxSize(size, size)));
		icons.AddIcon(icon);
	}
	return icons;
}

// Later names lie on top of earlier ones, as SVG paints in the order of the text. A name that
// isn't known adds no shapes, and the others are still drawn.
std::string GetPictureFile(const std::string& names)
{
	std::string shapes;
	std::istringstream list(names);
	for (std::string name; list >> name;) {
		shapes += GetShapes(name);
	}
	return R"(<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 16 16">)" + shapes + "</svg>";
}

wxBitmapBundle DrawPicture(const std::string& svg, int size)
{
	// Each size is rasterised from the SVG by itself, as enlarging the smaller bitmap would blur
	// it.
	return wxBitmapBundle::FromBitmaps(
	    Rasterise(svg, size), Rasterise(svg, 2 * size)); // GTK scales by 1 or 2
}
