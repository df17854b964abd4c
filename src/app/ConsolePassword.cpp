/*
 * Reads a password twice from a stream while the typing is hidden, and hands back only its digest;
 * the console version merely supplies std::cin and std::cout.
 */
#include "app/ConsolePassword.h"

#include <iostream>
#include <string>

#include "libs/common/Bytes.h"
#include "libs/common/MD5Sum.h"
#include "libs/platform/HiddenInput.h"

std::optional<wxString> GetPassword()
{
	return GetPassword(std::cin, std::cout);
}

std::optional<wxString> GetPassword(std::istream& in, std::ostream& out)
{
	const platform::HiddenInput hidden;
	while (true) {
		out << "Choose a password for the remote control:\n" << std::flush;
		std::string password;
		if (!std::getline(in, password)) {
			return std::nullopt;
		}
		if (password.empty()) {
			out << "No empty password allowed.\n";
			continue;
		}
		out << "The same password again:\n" << std::flush;
		std::string repetition;
		// At the end of the input the first condition holds, so a single piped line is accepted.
		if (!std::getline(in, repetition) || repetition == password) { // a script may write it only once
			return MD5Sum(AsBytes(password)).GetHash().Upper();
		}
		out << "These were two different passwords.\n";
	}
}
