#include <fstream>

#include <gtest/gtest.h>

#include "daemon/runtime/LogFileReader.h"
#include "support/TempDir.h"

namespace {

std::string AllLines(CLogFileReader& reader)
{
	std::string result;
	for (wxString line; reader.GetString(line);) {
		result += line.utf8_string();
	}
	return result;
}

} // namespace

TEST(LogFileReader, GivesWholeLinesThatAreMeantForARemoteControl)
{
	const TempDir dir;
	const std::string file = dir.File("logfile");
	const std::string longLine(10'000, 'x');
	WriteWholeFile(file, " one\n.secret\n!zwölf\n" + longLine + "\n half");
	CLogFileReader reader(wxString::FromUTF8(file));
	EXPECT_EQ(AllLines(reader), " one\n!zwölf\n" + longLine + "\n");

	std::ofstream(file, std::ios::app) << " and half\n";
	EXPECT_EQ(AllLines(reader), " half and half\n");

	WriteWholeFile(file, " new\n");
	reader.Reset();
	EXPECT_EQ(AllLines(reader), " new\n");
}
