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
	while (true) {
		const platform::HiddenInput hidden;
		out << "Enter password for vark connection: \n" << std::flush;
		std::string password;
		if (!std::getline(in, password)) {
			return std::nullopt;
		}
		if (!password.empty()) {
			return MD5Sum(AsBytes(password)).GetHash().Upper();
		}
		out << "No empty password allowed.\n";
	}
}
