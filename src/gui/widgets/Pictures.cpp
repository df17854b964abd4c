#include "gui/widgets/Pictures.h"

#include <algorithm>
#include <array>
#include <map>
#include <sstream>
#include <string_view>

#include <wx/bitmap.h>
#include <wx/image.h>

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

struct Picture {
	const char* names;
	int size = 16;
};

template <std::size_t Count>
wxBitmapBundle GetFrom(const std::array<Picture, Count>& family, int index)
{
	if (index < 0 || index >= static_cast<int>(Count)) {
		return {};
	}
	const Picture& picture = family[static_cast<std::size_t>(index)];
	return GetPicture(picture.names, picture.size);
}

void ReplaceAll(std::string& text, std::string_view from, std::string_view to)
{
	for (std::size_t at = text.find(from); at != std::string::npos; at = text.find(from, at + to.size())) {
		text.replace(at, from.size(), to);
	}
}

/// The shapes of one picture, without the element around them.
std::string GetShapes(const std::string& name)
{
	const std::size_t colon = name.find(':');
	const auto* file = std::ranges::find(FILES, std::string_view(name).substr(0, colon), &PictureFile::name);
	wxCHECK_MSG(file != std::end(FILES), {}, "No such picture: " + name);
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
	for (int i = 0; i < 3 * size * size; ++i) {
		// On GTK the toolkit darkens what is half transparent: undo that.
		if (const int alpha = image.GetAlpha()[i / 3]; alpha != 0) {
			colour[i] = static_cast<unsigned char>(std::min(255, colour[i] * 255 / alpha));
		}
	}
	return wxBitmap(image);
}

} // namespace

wxBitmapBundle connStatusImages(int index)
{
	constexpr std::array<Picture, 7> FAMILY{{
	    {"plug-low:red"},
	    {"plug-low:yellow"},
	    {"plug-low:orange"},
	    {"plug-low:green"},
	    {"plug-high:red"},
	    {"plug-high:yellow"},
	    {"plug-high:green"},
	}};
	return GetFrom(FAMILY, index);
}

wxBitmapBundle transferStatusImages(int index)
{
	constexpr std::array<Picture, 4> FAMILY{
	    {{"arrows-idle"}, {"arrows-down"}, {"arrows-up"}, {"arrows-both"}}};
	return GetFrom(FAMILY, index);
}

wxBitmapBundle connButtonImages(int index)
{
	constexpr std::array<Picture, 3> FAMILY{{{"connect", 32}, {"stop:red", 32}, {"stop:grey", 32}}};
	return GetFrom(FAMILY, index);
}

wxBitmapBundle smallIcons(int index)
{
	constexpr std::array<Picture, 27> FAMILY{{
	    {"square"},
	    {"folder:orange"},
	    {"folder:red"},
	    {"close"},
	    {"close-hot"},
	    {"bell:yellow"},
	    {"bell:grey"},
	    {"bell"},
	    {"stroke-up"},
	    {"stroke-down"},
	    {"monitor"},
	    {"plug"},
	    {"arrows-off"},
	    {"gear"},
	    {"globe-off"},
	    {"network"},
	    {"cabinet"},
	    {"folder-shared"},
	    {"note"},
	    {"palette"},
	    {"people"},
	    {"signpost"},
	    {"padlock"},
	    {"telephone"},
	    {"ribbon"},
	    {"spider"},
	    {"figure:yellow"},
	}};
	return GetFrom(FAMILY, index);
}

wxBitmapBundle smallStateIcons(int index)
{
	constexpr std::array<Picture, 2> FAMILY{{{"box-hand"}, {"disc-triangle"}}};
	return GetFrom(FAMILY, index);
}

wxBitmapBundle guiImages(int index)
{
	constexpr std::array<Picture, 34> FAMILY{{
	    {"window"},
	    {"search:yellow"},
	    {"server-info"},
	    {"notepad"},
	    {"figure:green"},
	    {"arrows-up"},
	    {"arrows-up"},
	    {"arrows-down"},
	    {"arrows-both"},
	    {"arrows-off"},
	    {"down"},
	    {"up"},
	    {"chat", 32},
	    {"globe"},
	    {"friend"},
	    {"envelope"},
	    {"eyes", 22},
	    {"check", 18},
	    {"reload:green", 22},
	    {"reload"},
	    {"network", 32},
	    {"reload:orange", 32},
	    {"search", 32},
	    {"cabinet", 32},
	    {"figure", 32},
	    {"clock", 32},
	    {"tools", 32},
	    {"globe-hand", 32},
	    {"info:grey"},
	    {"help", 32},
	    {"play"},
	    {"info", 15},
	    {"import", 32},
	    {"figure:red", 32},
	}};
	return GetFrom(FAMILY, index);
}

wxBitmapBundle clientImages(int index)
{
	constexpr std::array<Picture, CLIENT_IMAGE_COUNT> FAMILY{{
	    {"face-happy"},
	    {"face-calling"},
	    {"face-waiting"},
	    {"face-sad"},
	    {"help:grey"},
	    {"mark-plus"},
	    {"mark-check"},
	    {"mark-cross"},
	    {"star:grey"},
	    {"mark-star"},
	    {"arrow-up"},
	    {"friend"},
	    {"software-p"},
	    {"software-m"},
	    {"software-h"},
	    {"emblem"},
	    {"software-l"},
	    {"software-s"},
	    {"software-z"},
	    {"software-unknown"},
	    {"rating-invalid"},
	    {"rating-poor"},
	    {"rating-fair"},
	    {"info:green"},
	    {"rating-excellent"},
	    {"notepad"},
	    {"mark-key"},
	}};
	return GetFrom(FAMILY, index);
}

wxBitmapBundle GetPicture(const std::string& names, int size)
{
	static std::map<std::pair<std::string, int>, wxBitmapBundle> made;
	wxBitmapBundle& picture = made[{names, size}];
	if (!picture.IsOk()) {
		picture = DrawPicture(GetPictureFile(names), size);
	}
	return picture;
}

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
	return wxBitmapBundle::FromBitmaps(
	    Rasterise(svg, size), Rasterise(svg, 2 * size)); // GTK scales by 1 or 2
}
