/*
 * Feeds GetPassword from string streams in place of a terminal and compares its result with the
 * upper-case MD5 digest of the line typed.
 */
#include "app/ConsolePassword.h"

#include <sstream>

#include <gtest/gtest.h>

#include "libs/common/MD5Sum.h"

TEST(ConsolePassword, TheWholeLineCounts)
{
	const std::string tooLongForOldBuffers(600, 'x');
	for (const std::string password : {"secret", "пароль ", "trailing\\", tooLongForOldBuffers.c_str()}) {
		const wxString digest = MD5Sum(wxString::FromUTF8(password)).GetHash().Upper();
		// The line may end with a newline or with the input, or be followed by its repetition and
		// more text.
		for (const std::string& rest : {std::string("\n"), std::string(), "\n" + password + "\nmore\n"}) {
			std::istringstream in(password + rest);
			std::ostringstream out;
			EXPECT_EQ(GetPassword(in, out), digest) << password;
		}
	}
}

TEST(ConsolePassword, AsksAgainOnlyWhileSomebodyAnswers)
{
	// Two empty lines are refused; the third question meets the end of the input and gives
	// nullopt.
	std::istringstream in("\n\n");
	std::ostringstream out;
	EXPECT_EQ(GetPassword(in, out), std::nullopt);
	const std::string question = "Choose a password for the remote control:\n";
	const std::string refusal = "No empty password allowed.\n";
	EXPECT_EQ(out.str(), question + refusal + question + refusal + question);
}

TEST(ConsolePassword, ATypingErrorIsNoticed)
{
	// The first pair differs, so both lines are dropped and the next pair counts.
	std::istringstream in("secret\nsecert\nsecret\nsecret\n");
	std::ostringstream out;
	EXPECT_EQ(GetPassword(in, out), MD5Sum(wxString("secret")).GetHash().Upper());
	EXPECT_NE(out.str().find("These were two different passwords."), std::string::npos);
}
