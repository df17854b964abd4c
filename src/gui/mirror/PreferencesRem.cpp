/*
 * Keeps a copy of the daemon's settings and categories, and changes them by sending and loading
 * again. SendToRemote loads first, lets the caller write to the variables, and has Compare find
 * the groups that differ from m_told; Send sends those and loads once more, to see what the daemon
 * has kept. Categories go another way: ChangeCategory sends one command and then takes the whole
 * list anew. m_changes tells which loaded settings are out of date, and the two numbers tell when
 * something has changed at the daemon.
 */
#include "gui/mirror/PreferencesRem.h"

#include <memory>
#include <optional>
#include <ranges>
#include <utility>

#include <wx/intl.h>

#include "gui/mirror/Mirror.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "prefs/ECCategoryTag.h"
#include "prefs/ECPrefsPacket.h"
#include "prefs/PrefsTable.h"

namespace {

constexpr uint32_t CATEGORIES = 0x0001;
constexpr uint32_t DIRECTORIES = 0x0200;
constexpr uint32_t ALL_GROUPS = 0x7BFF;
constexpr uint32_t SETTINGS = ALL_GROUPS & ~CATEGORIES;

constexpr uint32_t NEW_CATEGORY = 0xFFFFFFFF;

struct Difference {
	uint32_t groups = 0;
	std::vector<const void*> settings; ///< without those that are only written out
};

/// Whether the daemon has written out "~/", by which a user names his home there.
bool IsWrittenOut(const CECTag& typed, const CECTag& taken)
{
	const auto getText = [](const CECTag& setting) {
		const auto& values = setting.GetChildren();
		const bool isText = !values.empty() && values.front().GetType() == EC_TAGTYPE_STRING;
		return isText ? values.front().GetStringData() : wxString();
	};
	wxString below;
	// "~/Incoming" and "/home/user/Incoming" match, since the second ends with "/Incoming". A
	// setting that isn't text gives an empty string, which doesn't begin with "~/".
	return getText(typed).StartsWith("~/", &below) && getText(taken).EndsWith("/" + below);
}

// Walks the table and both lists side by side, so each list must hold one tag for each setting in
// the table's order, as GetValues makes them. A setting that was only written out still marks its
// group as different, but isn't listed.
Difference Compare(const std::vector<CECTag>& before, const std::vector<CECTag>& now)
{
	Difference difference;
	auto old = before.begin();
	auto current = now.begin();
	for (const PrefsGroup& group : GetPrefsTable()) {
		for (const PrefsSetting& setting : group.settings) {
			const CECTag& former = *old++;
			const CECTag& present = *current++;
			if (former == present) {
				continue;
			}
			difference.groups |= group.selection;
			if (!IsWrittenOut(former, present)) {
				difference.settings.push_back(setting.setting);
			}
		}
	}
	return difference;
}

} // namespace

void CPreferencesRem::LoadRemote(std::function<void()> onLoaded, OnRefused onRefused)
{
	Load(ALL_GROUPS, std::move(onLoaded), std::move(onRefused));
}

void CPreferencesRem::CheckNumbers(const CECPacket& answer)
{
	uint32_t selection = 0;
	const auto check = [&](ECTagName name, uint32_t& ours, uint32_t groups) {
		const uint32_t before = ours;
		if (answer.AssignIfExist(name, ours) && ours != before) {
			selection |= groups;
		}
	};
	// Both numbers are checked before anything is loaded, so that one request serves both. A new
	// number is stored at once, and the next answer with the same one asks for nothing.
	check(EC_TAG_SETTINGS_NUMBER, m_settingsNumber, SETTINGS);
	check(EC_TAG_CATEGORIES_NUMBER, m_categoriesNumber, CATEGORIES);
	if (selection != 0) {
		Load(selection, {});
	}
}

void CPreferencesRem::Load(uint32_t selection, std::function<void()> onLoaded, OnRefused onRefused)
{
	CECPacket question(EC_OP_GET_PREFERENCES, EC_DETAIL_UPDATE);
	question.AddTag(CECTag(EC_TAG_SELECT_PREFS, selection));
	// The count is copied when the question goes out. If Send raises it before the reply comes,
	// the settings in that reply are older than ours and are left alone; categories are taken all
	// the same.
	const auto onReply = [=, this, changes = m_changes](const CECPacket& reply) {
		if (reply.GetOpCode() != EC_OP_SET_PREFERENCES) {
			AddLogLine(_("The daemon's settings could not be loaded."), LOG_CRITICAL);
			if (onRefused) {
				onRefused({});
			}
			return;
		}
		MirrorChanges news;
		if (changes == m_changes && (selection & ~CATEGORIES) != 0) {
			TakeSettings(reply);
			news.settings = true;
			// The number stands for all settings. ChangeCategory loads only one group of them, and
			// taking the number then would hide a change in the others from CheckNumbers.
			if ((selection & SETTINGS) == SETTINGS) {
				reply.AssignIfExist(EC_TAG_SETTINGS_NUMBER, m_settingsNumber);
			}
		}
		if ((selection & CATEGORIES) != 0) {
			TakeCategories(reply);
			news.categories = true;
			reply.AssignIfExist(EC_TAG_CATEGORIES_NUMBER, m_categoriesNumber);
		}
		m_mirror.Tell(news);
		if (onLoaded) {
			onLoaded();
		}
	};
	m_mirror.Ask(question, onReply, std::move(onRefused));
}

void CPreferencesRem::TakeSettings(const CECPacket& reply)
{
	CEC_Prefs_Packet::Apply(reply, *this);
	for (const PrefsGroup& group : GetPrefsTable()) {
		m_groups |= reply.GetTagByName(group.tag) == nullptr ? 0 : group.selection;
	}
	GetCategory(0).incomingDir = IncomingDir;
	// Read back from the variables and not from the reply, so that Compare later sees both sides
	// in the same form.
	m_told = GetValues();
	m_toldPort = ECPort;
}

/// The daemon tells no categories while there is only that of downloads without one.
void CPreferencesRem::TakeCategories(const CECPacket& reply)
{
	std::vector<CCategory> categories;
	for (const CECTag& tag : reply.GetTagByNameSafe(EC_TAG_PREFS_CATEGORIES).GetChildren() |
	                             std::views::take(CEC_Category_Tag::MAX_CATEGORIES)) { // each gets a tab
		categories.push_back(CEC_Category_Tag::Read(tag));
	}
	if (categories.empty()) {
		categories.emplace_back().priority = 1;
		categories[0].title = _("All");
	}
	categories[0].incomingDir = IncomingDir;
	SetCategories(std::move(categories));
}

void CPreferencesRem::SendToRemote(std::function<void()> change, OnTaken onTaken)
{
	const auto onLoaded = [=, this] {
		const bool hadKad = ConnectToKad;
		change();
		// The comparison comes after the fresh load, so only what change() wrote differs from
		// m_told.
		if (const uint32_t groups = Compare(m_told, GetValues()).groups & m_groups; groups != 0) {
			Send(groups, onTaken);
		} else if (onTaken) {
			onTaken({});
		}
		if (ConnectToKad && !hadKad) { // the setting alone only stops it
			m_mirror.kademlia.StartKad();
		}
	};
	Load(SETTINGS, onLoaded,
	    [](const wxString& reason) { AddLogLine(reason + " (" + _("Preferences") + ")", LOG_CRITICAL); });
}

void CPreferencesRem::Send(uint32_t groups, const OnTaken& onTaken)
{
	m_mirror.Do(CEC_Prefs_Packet(*this, groups, EC_DETAIL_UPDATE));
	// Taken out after the packet has been built and before GetValues, so that m_told is made
	// without it.
	const wxString password = std::exchange(ECPassword, wxString()); // the daemon never tells it
	// Raised before the Load below, so that its reply counts while replies to earlier questions
	// don't.
	++m_changes;
	m_told = GetValues();
	Load(SETTINGS, [=, this, sent = m_told, oldPort = m_toldPort] {
		if (onNewLogin && (!password.empty() || ECPort != oldPort)) {
			onNewLogin(password, oldPort);
		}
		if (onTaken) {
			onTaken(Compare(sent, GetValues()).settings);
		}
	});
}

std::vector<CECTag> CPreferencesRem::GetValues() const
{
	std::vector<CECTag> values;
	for (const PrefsGroup& group : GetPrefsTable()) {
		for (const PrefsSetting& setting : group.settings) {
			setting.add(values.emplace_back(CECEmptyTag(group.tag)), *this);
		}
	}
	return values;
}

void CPreferencesRem::CreateCategory(const CCategory& wanted, OnRefused onRefused)
{
	CECPacket command(EC_OP_CREATE_CATEGORY);
	command.AddTag(CEC_Category_Tag(NEW_CATEGORY, wanted));
	ChangeCategory(command, wanted, std::nullopt, onRefused);
}

void CPreferencesRem::UpdateCategory(
    std::size_t index, const wxString& knownTitle, const CCategory& wanted, OnRefused onRefused)
{
	CEC_Category_Tag category(static_cast<uint32_t>(index), wanted);
	category.AddTag(CECTag(EC_TAG_CATEGORY_KNOWN_TITLE, knownTitle));
	ChangeCategory({EC_OP_UPDATE_CATEGORY, {std::move(category)}}, wanted, index, onRefused);
}

void CPreferencesRem::RemoveCat(std::size_t index, OnRefused onRefused)
{
	const CEC_Category_Tag category(static_cast<uint32_t>(index), GetCategory(index), EC_DETAIL_MINIMAL);
	ChangeCategory({EC_OP_DELETE_CATEGORY, {category}}, GetCategory(index), index, onRefused);
}

/// @param index of the category afterwards; none: it is the last one
void CPreferencesRem::ChangeCategory(const CECPacket& command, const CCategory& wanted,
    std::optional<std::size_t> index, const OnRefused& onRefused)
{
	// Shared, because the refusal arrives after this method has returned. It is told only when the
	// categories have been loaded, as the text names the folder that the category has then.
	const auto refusal = std::make_shared<std::optional<wxString>>();
	// This holds a copy of wanted: RemoveCat passes a reference into the list of categories, which
	// the load replaces before this runs.
	const auto tellRefusal = [=, this] {
		if (!refusal->has_value()) {
			return;
		}
		// Without a text the category is as it should be, but in another folder.
		const wxString reason =
		    !(*refusal)->empty()
		        ? **refusal
		        : CFormat(_("Can't create directory '%s' for category '%s', keeping directory '%s'.")) %
		              wanted.incomingDir.GetPrintable() % wanted.title %
		              GetCatPath(index.value_or(GetCatCount() - 1)).GetPrintable();
		if (onRefused) {
			onRefused(reason);
		} else {
			AddLogLine(reason, LOG_CRITICAL);
		}
	};
	m_mirror.Do(command, [=](const wxString& reason) { *refusal = reason; });
	Load(CATEGORIES | DIRECTORIES, tellRefusal, [=](const wxString& /*reason*/) { tellRefusal(); });
}
