#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <vector>

#include "libs/ec/cpp/ECPacket.h"
#include "prefs/Preferences.h"

class CMirror;

/// The daemon's settings and download categories, as it last told them, and the way to change them. The
/// settings stand in the variables of CPreferences. Main thread only.
class CPreferencesRem : public CPreferences {
public:
	/// Hears which settings the daemon keeps otherwise than it was told, as the variables of CPreferences.
	using OnTaken = std::function<void(const std::vector<const void*>& notTaken)>;
	/// Hears why the daemon refuses; without one the log does.
	using OnRefused = std::function<void(const wxString& reason)>;

	explicit CPreferencesRem(CMirror& mirror) : m_mirror(mirror) {}

	/// Loads all settings and categories.
	void LoadRemote(std::function<void()> onLoaded = {}, OnRefused onRefused = {});
	/// Loads what another remote control has changed.
	/// @param answer tells the daemon's numbers of its settings and categories
	void CheckNumbers(const CECPacket& answer);
	/// Loads the settings, has them changed, and sends those groups in which something is different now. So
	/// nothing is undone that another remote control has changed meanwhile.
	/// @param change writes to the variables of CPreferences
	/// @param onTaken is told when the daemon's settings have been loaded once more
	void SendToRemote(std::function<void()> change, OnTaken onTaken = {});

	// The daemon makes the change, and then all categories are loaded anew.
	void CreateCategory(const CCategory& wanted, OnRefused onRefused = {});
	/// @param knownTitle that it had when the user began to change it: another one may have this index by now
	void UpdateCategory(
	    std::size_t index, const wxString& knownTitle, const CCategory& wanted, OnRefused onRefused = {});
	void RemoveCat(std::size_t index, OnRefused onRefused = {});

	/// Hears when the daemon has taken another password or port for its remote controls.
	/// @param password the digits of its digest, empty when it is the old one
	std::function<void(const wxString& password, uint32_t oldPort)> onNewLogin;

private:
	/// @param onRefused hears why there is no answer; without one nobody does
	void Load(uint32_t selection, std::function<void()> onLoaded, OnRefused onRefused = {});
	void TakeSettings(const CECPacket& reply);
	void TakeCategories(const CECPacket& reply);
	void Send(uint32_t groups, const OnTaken& onTaken);
	void ChangeCategory(const CECPacket& command, const CCategory& wanted, std::optional<std::size_t> index,
	    const OnRefused& onRefused);
	/// What each setting is sent as, in the order of their table.
	[[nodiscard]] std::vector<CECTag> GetValues() const;

	CMirror& m_mirror;
	std::vector<CECTag> m_told;    ///< the values when the daemon last told or was told them
	uint32_t m_toldPort = 0;       ///< of the daemon, for remote controls
	uint32_t m_groups = 0;         ///< those that the daemon has told: no others are sent
	uint32_t m_settingsNumber = 0; ///< the daemon's of what we have
	uint32_t m_categoriesNumber = 0;
	uint32_t m_changes = 0; ///< sent; settings that were asked for before the last one are out of date
};
