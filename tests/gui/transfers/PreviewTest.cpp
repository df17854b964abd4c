#include "gui/transfers/Preview.h"

#include <gtest/gtest.h>

TEST(Preview, AFileIsOneArgumentWhateverItsName)
{
	const PreviewedFile file{.path = "/t/x\" --evil \"$file.avi", .name = "-x.avi"};
	using Arguments = std::vector<wxString>;
	for (const auto& [command, arguments] : std::vector<std::pair<const char*, Arguments>>{
	         {"vlc", {"vlc", file.path}},
	         {"vlc \"$file\"", {"vlc", file.path}},
	         {"p --title=%PARTNAME %PARTFILE", {"p", "--title=-x.avi", file.path}},
	         {"p %PARTNAME", {"p", "./-x.avi"}},
	         {"sh -c 'p \"$file\"'",
	             {"env", "PARTFILE=" + file.path, "PARTNAME=-x.avi", "sh", "-c", "p \"$PARTFILE\""}},
	     }) {
		EXPECT_EQ(GetPreviewCommand(command, file), arguments) << command;
	}
}
