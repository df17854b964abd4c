#pragma once

#include <filesystem>
#include <string>

/// An empty directory that goes away with everything in it.
class TempDir {
public:
	explicit TempDir(const std::filesystem::path& parent = std::filesystem::temp_directory_path());
	~TempDir();
	TempDir(const TempDir&) = delete;
	TempDir& operator=(const TempDir&) = delete;

	[[nodiscard]] const std::filesystem::path& Path() const { return m_path; }
	/// The path of a file in the directory, whether it exists or not.
	[[nodiscard]] std::string File(const std::string& name) const { return (m_path / name).string(); }

private:
	std::filesystem::path m_path;
};

[[nodiscard]] std::string ReadWholeFile(const std::filesystem::path& file);
void WriteWholeFile(const std::filesystem::path& file, const std::string& content);
