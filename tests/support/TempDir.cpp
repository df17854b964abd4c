/*
 * Makes a directory with a name of its own, removes it with its content at the end, and reads and
 * writes whole files as bytes.
 */
#include "support/TempDir.h"

#include <fstream>
#include <sstream>
#include <stdexcept>
#include <stdlib.h>
#include <system_error>

TempDir::TempDir(const std::filesystem::path& parent)
{
	std::string name = (parent / "orvex-test-XXXXXX").string();
	// mkdtemp writes the final name over the X's, so `name` is the real path only after this call.
	if (mkdtemp(name.data()) == nullptr) {
		throw std::runtime_error("cannot make a temporary directory");
	}
	m_path = name;
}

TempDir::~TempDir()
{
	// With an error code remove_all reports failures there instead of throwing out of a
	// destructor.
	std::error_code ignored;
	std::filesystem::remove_all(m_path, ignored);
}

std::string ReadWholeFile(const std::filesystem::path& file)
{
	std::ifstream in(file, std::ios::binary);
	std::ostringstream content; // faster than one character after the other
	content << in.rdbuf();
	return std::move(content).str();
}

void WriteWholeFile(const std::filesystem::path& file, const std::string& content)
{
	std::ofstream out(file, std::ios::binary | std::ios::trunc);
	out << content;
}
