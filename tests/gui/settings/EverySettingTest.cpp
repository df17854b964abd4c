/*
 * Changes the enabled settings in the preferences dialog, ends the window's side and a real
 * daemon, starts both again on the same directories and compares what the dialog shows. Session
 * holds one such run: its constructor returns once the login has come through, its destructor
 * shuts the daemon down and waits for its end. The two runs share only the directories and the map
 * from control id to expected text, so a value that was merely kept in the daemon's memory would
 * be missed in the second.
 */
#include <map>
#include <set>

#include <gtest/gtest.h>
#include <wx/radiobox.h>
#include <wx/spinctrl.h>

#include "daemon/core/Home.h"
#include "gui/mirror/Mirror.h"
#include "gui/mirror/RemoteConnect.h"
#include "gui/mirror/WindowConfig.h"
#include "gui/settings/PrefsUnifiedDlg.h"
#include "gui/settings/Setting.h"
#include "gui/settings/SettingIds.h"
#include "libs/common/MD5Sum.h"
#include "libs/platform/Socket.h"
#include "support/EventLoop.h"
#include "support/window/Answers.h"
#include "support/window/Screen.h"

namespace {

/// What the user reads in it.
wxString Read(const wxWindow& control)
{
	if (const auto* checkBox = dynamic_cast<const wxCheckBox*>(&control)) {
		return checkBox->GetValue() ? "on" : "off";
	}
	if (const auto* number = dynamic_cast<const wxSpinCtrl*>(&control)) {
		return wxString::Format("%d", number->GetValue());
	}
	if (const auto* slider = dynamic_cast<const wxSlider*>(&control)) {
		return wxString::Format("%d", slider->GetValue());
	}
	if (const auto* options = dynamic_cast<const wxRadioBox*>(&control)) {
		return options->GetStringSelection();
	}
	const auto* text = dynamic_cast<const wxTextCtrl*>(&control);
	return text == nullptr ? wxString() : text->GetValue();
}

/// Makes it something else.
void Change(wxWindow& control)
{
	if (auto* checkBox = dynamic_cast<wxCheckBox*>(&control)) {
		checkBox->SetValue(!checkBox->GetValue());
	} else if (auto* number = dynamic_cast<wxSpinCtrl*>(&control)) {
		// One step up, or down from the top, so that the value stays in range: with a maximum of
		// 10, 9 becomes 10 and 10 becomes 9.
		number->SetValue(number->GetValue() + (number->GetValue() < number->GetMax() ? 1 : -1));
	} else if (auto* slider = dynamic_cast<wxSlider*>(&control)) {
		slider->SetValue(slider->GetValue() + (slider->GetValue() < slider->GetMax() ? 1 : -1));
	} else if (auto* options = dynamic_cast<wxRadioBox*>(&control)) {
		options->SetSelection(1);
	} else if (auto* text = dynamic_cast<wxTextCtrl*>(&control)) {
		text->SetValue(text->GetValue() + "2");
	}
}

/// What the user reads there after he has typed something and the dialog is opened again.
wxString ReadLater(const wxWindow& control)
{
	// The type is checked too, because other kinds of controls may use the same style bit for
	// something else. A password comes back as its hash, since the typed text is not what is kept.
	const bool isPassword =
	    control.HasFlag(wxTE_PASSWORD) && dynamic_cast<const wxTextCtrl*>(&control) != nullptr;
	return isPassword ? MD5Sum(Read(control)).GetHash() : Read(control);
}

/// Not the usual one: whoever runs the tests may have a daemon there.
std::string FindFreePort()
{
	// Port 0 lets the system choose one that is free.
	std::error_code error;
	return std::to_string(platform::GetLocalPort(platform::ListenOnLoopback(0, error)));
}

/// Without these the next session wouldn't find it.
const std::set<int> LEADS_TO_THE_DAEMON{IDW_EC_ADDRESS, IDW_EC_PORT, IDW_EC_PASSWORD};

/// Both programs, from their start to their end.
class Session {
public:
	Session(const Home& daemonHome, const TempDir& windowHome)
	    : m_config(windowHome), m_daemon("orvexd", daemonHome.With({}))
	{
		EXPECT_TRUE(
		    m_connection->ConnectToCore("127.0.0.1", daemonHome.WaitForRemotePort(), PASSWORD_DIGEST));
		// Connecting goes on in the event loop, so the login is known only when the callback has
		// set the flag.
		EXPECT_TRUE(m_loop.RunUntil([this] { return m_isLoggedIn; }));
	}
	~Session()
	{
		// The daemon's end is seen first as a lost connection, then as exit code 0. Waiting for
		// both ensures that the next session doesn't start while this daemon still runs.
		m_mirror.Do(CECPacket(EC_OP_SHUTDOWN));
		EXPECT_TRUE(m_loop.RunUntil([this] { return !m_isLoggedIn; }));
		EXPECT_EQ(m_daemon.WaitForEnd(), 0) << m_daemon.GetOutput();
		m_connection->InternalDestroy();
	}
	// The callbacks hold this, so a copy would leave them pointing to the old object.
	Session(const Session&) = delete;
	Session& operator=(const Session&) = delete;

	void Open()
	{
		dialog->Open();
		EXPECT_TRUE(m_loop.RunUntil([this] { return dialog->IsShown(); }));
	}
	// Waits for a message box, so it suits only changes that bring one up, such as those that need
	// a restart.
	void PressOk()
	{
		m_window.Press(IDW_PREFERENCES_OK);
		EXPECT_TRUE(m_loop.RunUntil([this] { return !boxes.texts.empty(); }));
	}

	PrefsUnifiedDlg* dialog = nullptr;
	Answers boxes{wxID_OK};

private:
	EventLoop m_loop;
	WindowConfig m_config;
	Program m_daemon;
	bool m_isLoggedIn = false;
	// Any news but Made counts as logged out, which is what the destructor waits for.
	CRemoteConnect* m_connection = new CRemoteConnect(
	    [this](ConnectionNews news, const wxString&) { m_isLoggedIn = news == ConnectionNews::Made; }, true);
	CMirror m_mirror{*m_connection};
	TestWindow m_window{[this](wxWindow* parent) {
		dialog = new PrefsUnifiedDlg(parent, m_mirror);
		return new wxPanel(parent);
	}};
};

} // namespace

TEST(Preferences, EverySettingIsStillThereAfterARestartOfBothPrograms)
{
	const Home daemonHome({{"ExternalConnect/ECPort", FindFreePort()}}); // the dialog knows no port 0
	const TempDir windowHome;
	std::map<int, wxString> expected;
	{
		// The inner block ends this session, and with it the daemon, before the second one starts.
		Session session(daemonHome, windowHome);
		session.Open();
		std::set<const void*> settings;
		ForEachSetting(*session.dialog, [&](const wxWindow& found, const CSettingBase& setting) {
			// Two controls tied to the same variable would overwrite each other; the second insert
			// of its address fails and names the control.
			EXPECT_TRUE(settings.insert(setting.GetSetting()).second) << found.GetId() << " shows another's";
			wxWindow& control = *session.dialog->FindWindow(found.GetId());
			// Done again for each control, because the change before it may have enabled or
			// disabled this one.
			session.dialog->UpdateWindowUI(wxUPDATE_UI_RECURSE); // some control others
			if (control.IsThisEnabled() && !LEADS_TO_THE_DAEMON.contains(control.GetId())) {
				Change(control);
				expected[control.GetId()] = ReadLater(control);
			}
		});
		// Change has added a "2" to this path, so the folder has to be made before Ok sends it.
		const wxString signatures = Read(*session.dialog->FindWindow(IDW_SIGNATURE_FOLDER));
		ASSERT_TRUE(CPath(signatures).MakeDir()); // the daemon takes only one that is there
		session.PressOk();
	}
	// Keeps the test from passing when the walk finds hardly any settings.
	EXPECT_GT(expected.size(), 80);

	Session session(daemonHome, windowHome);
	session.Open();
	for (const auto& [id, text] : expected) {
		EXPECT_EQ(Read(*session.dialog->FindWindow(id)).Lower(), text.Lower()) << id;
	}
}
