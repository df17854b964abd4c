/*
 * Carries values from retired keys to the present ones and deletes each old key as it is read, so
 * a second run has nothing to move.
 */
#include "prefs/OldKeys.h"

#include <optional>

#include <wx/confbase.h>

namespace {

std::optional<wxString> TakeKey(wxConfigBase& config, const char* key)
{
	wxString value;
	if (!config.Read(key, &value)) {
		return std::nullopt;
	}
	config.DeleteEntry(key);
	return value;
}

void MoveKey(wxConfigBase& config, const char* oldKey, const char* newKey)
{
	const std::optional<wxString> value = TakeKey(config, oldKey);
	// A value under the new key wins; the old one is dropped all the same.
	if (value && !config.HasEntry(newKey)) {
		config.Write(newKey, *value);
	}
}

} // namespace

void ConvertOldKeys(wxConfigBase& config)
{
	MoveKey(config, "/Pelda/ExecOnCompletion", "/UserEvents/DownloadCompleted/CoreEnabled");
	MoveKey(config, "/Pelda/ExecOnCompletionCommand", "/UserEvents/DownloadCompleted/CoreCommand");
	TakeKey(config, "/Pelda/UDPDisable");
	// Only a value other than 1 blanks the skin; a missing key leaves it alone.
	if (const auto useSkin = TakeKey(config, "/SkinGUIOptions/UseSkinFiles"); useSkin && *useSkin != "1") {
		config.Write("/SkinGUIOptions/Skin", wxString());
	}
	config.Flush();
}
