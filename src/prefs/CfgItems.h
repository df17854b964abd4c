#pragma once

#include <cstdint>
#include <utility>

#include <wx/string.h>

#include "libs/common/Path.h"

class wxConfigBase;

/// One setting and its key in the configuration file.
class Cfg_Base {
public:
	explicit Cfg_Base(const wxString& key) : m_key(key) {}
	virtual ~Cfg_Base() = default;
	Cfg_Base(const Cfg_Base&) = delete;
	Cfg_Base& operator=(const Cfg_Base&) = delete;

	/// Takes the default when the key is missing or holds nothing usable.
	virtual void LoadFromFile(const wxConfigBase& config) = 0;
	virtual void SaveToFile(wxConfigBase& config) const = 0;

	[[nodiscard]] const wxString& GetKey() const { return m_key; }

private:
	wxString m_key;
};

/// An item that is bound to a variable.
template <typename T>
class Cfg_Tmpl : public Cfg_Base {
public:
	Cfg_Tmpl(const wxString& key, T& value, T standard)
	    : Cfg_Base(key), m_value(value), m_default(std::move(standard))
	{
	}

protected:
	T& m_value;
	const T m_default;
};

class Cfg_Str : public Cfg_Tmpl<wxString> {
public:
	using Cfg_Tmpl::Cfg_Tmpl;
	void LoadFromFile(const wxConfigBase& config) override;
	void SaveToFile(wxConfigBase& config) const override;
};

/// A password, of which only the MD5 digest is ever kept: 32 hexadecimal digits, or an empty text.
class Cfg_Str_Encrypted : public Cfg_Str {
public:
	using Cfg_Str::Cfg_Str;
};

/// The name of a skin.
class Cfg_Skin : public Cfg_Str {
public:
	using Cfg_Str::Cfg_Str;
};

/// A directory as one of our files names it. Users write there too: then it is the name itself and not its
/// stored form.
[[nodiscard]] CPath ReadCfgDirectory(const wxString& stored);

/// A directory as a remote control names it. Its user may have typed "~/" for the home of the daemon's user.
[[nodiscard]] CPath ReadTypedDirectory(const wxString& typed);

/// Where a directory is now that another one was moved or copied, and this one perhaps with it.
/// @param standard its standard place, which needn't be there yet
[[nodiscard]] CPath FindMovedDirectory(
    const CPath& directory, const CPath& from, const CPath& to, const CPath& standard = {});
/// The same for a setting: the user reads of it when it is elsewhere.
[[nodiscard]] CPath FollowMovedDirectory(
    const CPath& directory, const CPath& from, const CPath& to, const CPath& standard = {});

/// A directory.
class Cfg_Path : public Cfg_Tmpl<CPath> {
public:
	using Cfg_Tmpl::Cfg_Tmpl;
	void LoadFromFile(const wxConfigBase& config) override;
	/// Leaves the file as it is while another directory stands in.
	void SaveToFile(wxConfigBase& config) const override;

	[[nodiscard]] bool IsBoundTo(const CPath& setting) const { return &setting == &m_value; }
	void StandIn(const CPath& directory) { m_value = m_standIn = directory; }
	void FollowMove(const CPath& from, const CPath& to)
	{
		m_value = FollowMovedDirectory(m_value, from, to, m_default);
	}

private:
	CPath m_standIn;
};

/// A directory on another machine, which isn't looked for.
class Cfg_DistantPath : public Cfg_Path {
public:
	using Cfg_Path::Cfg_Path;
	void LoadFromFile(const wxConfigBase& config) override;
};

/// Stored as "1" or "0"; any other text is false.
class Cfg_Bool : public Cfg_Tmpl<bool> {
public:
	using Cfg_Tmpl::Cfg_Tmpl;
	void LoadFromFile(const wxConfigBase& config) override;
	void SaveToFile(wxConfigBase& config) const override;
};

/// The number in the file, or the default when it is none of 32 bits with a sign.
[[nodiscard]] int32_t ReadCfgInt(const wxConfigBase& config, const wxString& key, int32_t standard);
void WriteCfgInt(wxConfigBase& config, const wxString& key, int32_t value);

/// A number of up to 32 bits. The file holds 32 bits with a sign, so large values stand there as
/// negative ones, and a number that is too large for the setting loses its high bits.
template <typename T>
class Cfg_Int : public Cfg_Tmpl<T> {
public:
	using Cfg_Tmpl<T>::Cfg_Tmpl;

	void LoadFromFile(const wxConfigBase& config) override
	{
		const auto standard = static_cast<int32_t>(this->m_default);
		this->m_value = static_cast<T>(ReadCfgInt(config, this->GetKey(), standard));
	}

	void SaveToFile(wxConfigBase& config) const override
	{
		WriteCfgInt(config, this->GetKey(), static_cast<int32_t>(this->m_value));
	}
};
