#include "app/ConsolePassword.h"

#include <sstream>

#include <gtest/gtest.h>

#include "libs/common/MD5Sum.h"

TEST(ConsolePassword, TheWholeLineCounts)
{
	const std::string tooLongForOldBuffers(600, 'x');
	for (const std::string password : {"secret", "пароль ", "trailing\\", tooLongForOldBuffers.c_str()}) {
		const wxString digest = MD5Sum(wxString::FromUTF8(password)).GetHash().Upper();
		for (const char* lineEnd : {"\n", "\nmore\n", ""}) {
			std::istringstream in(password + lineEnd);
			std::ostringstream out;
			EXPECT_EQ(GetPassword(in, out), digest) << password;
		}
	}
}

TEST(ConsolePassword, AsksAgainOnlyWhileSomebodyAnswers)
{
	std::istringstream in("\n\n");
	std::ostringstream out;
	EXPECT_EQ(GetPassword(in, out), std::nullopt);
	const std::string question = "Enter password for vark connection: \n";
	const std::string refusal = "No empty password allowed.\n";
	EXPECT_EQ(out.str(), question + refusal + question + refusal + question);
}
