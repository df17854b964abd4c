#include "data/ConsolePassword.h"

#include <iostream>
#include <string>

#include "data/MD4Hash.h"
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
			const MD5Sum digest(reinterpret_cast<const uint8_t*>(password.data()), password.size());
			return CMD4Hash(digest.GetRawHash().data()).Encode();
		}
		out << "No empty password allowed.\n";
	}
}
