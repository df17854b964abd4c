#include "support/window/Screen.h"

#include <csignal>
#include <cstdlib>
#include <set>
#include <vector>

#include <gtest/gtest.h>
#include <wx/app.h>
#include <wx/dcclient.h>
#include <wx/dcmemory.h>
#include <wx/image.h>
#include <wx/sizer.h>
#include <wx/utils.h>

#include "gui/widgets/GtkFunction.h"
#include "libs/common/TextEncoding.h"
#include "support/Display.h"
#include "support/window/OtherWindows.h"

namespace {

std::unique_ptr<Program> StartScreen()
{
	return std::make_unique<Program>(
	    "/usr/bin/Xvfb", std::vector<std::string>{"-displayfd", "1", "-screen", "0", "1600x1200x24",
	                         "-terminate", "-nolisten", "tcp"});
}

/// Controls have too little room for a moment when the desktop's texts grow, and GTK complains of that.
bool g_hasOtherTexts = false;

/// Mistakes in the use of GTK, such as a control without room or one that has gone, fail the test.
int OnComplaint(int level, const void* fields, std::size_t count, void*)
{
	using Write = int (*)(int, const void*, std::size_t, void*);
	constexpr int CRITICAL = 1 << 3;
	EXPECT_TRUE((level & CRITICAL) == 0 || g_hasOtherTexts) << "GTK complains, see below";
	return FindGtkFunction<Write>("g_log_writer_default")(level, fields, count, nullptr);
}

/// The toolkit needs a screen when it starts, so this starts one.
class TestApp : public wxApp {
public:
	bool Initialize(int& count, wxChar** arguments) override
	{
		// The screen outlives the toolkit, which says good-bye to it at the very end.
		static const std::unique_ptr<Program> screen = StartScreen();
		UseDisplay(*screen);
		unsetenv("GTK_THEME"); // it would stay whatever a test wants
		const bool isReady = wxApp::Initialize(count, arguments);
		MakeAltUsable();
		FindGtkFunction<void (*)(decltype(&OnComplaint), void*, void*)>("g_log_set_writer_func")(
		    OnComplaint, nullptr, nullptr);
		InitTextEncoding(); // GTK has taken the user's locale
		wxImage::AddHandler(new wxPNGHandler);
		SetExitOnFrameDelete(false);
		return isReady;
	}
};

wxAppConsole* MakeApp()
{
	return new TestApp;
}

const wxAppInitializer g_initializer(MakeApp);

/// @param value null: the usual one
void SetDesktop(const char* property, const char* value)
{
	void* settings = FindGtkFunction<void* (*)()>("gtk_settings_get_default")();
	if (value == nullptr) {
		FindGtkFunction<void (*)(void*, const char*)>("gtk_settings_reset_property")(settings, property);
	} else {
		FindGtkFunction<void (*)(void*, const char*, ...)>("g_object_set")(
		    settings, property, value, nullptr);
	}
	PaintAll();
}

/// One that is new in the middle of an enum moves those below it, until two controls have the same.
void ExpectOwnNumbers(const wxWindow& window, std::set<int>& numbers)
{
	for (const wxWindow* child : window.GetChildren()) {
		const int number = child->GetId();
		const bool isOurs = number > 0 && (number < wxID_LOWEST || number > wxID_HIGHEST);
		EXPECT_TRUE(!isOurs || numbers.insert(number).second) << "two controls have the number " << number;
		ExpectOwnNumbers(*child, numbers);
	}
}

} // namespace

TestWindow::TestWindow(const std::function<wxWindow*(wxWindow* parent)>& makePage)
    : m_frame(new wxFrame(nullptr, wxID_ANY, "Test", wxDefaultPosition, wxSize(WIDTH, HEIGHT)))
{
	auto* sizer = new wxBoxSizer(wxVERTICAL);
	sizer->Add(makePage(m_frame), wxSizerFlags(1).Expand());
	m_frame->SetSizer(sizer);
	m_frame->Show();
	PaintAll();
	std::set<int> numbers;
	ExpectOwnNumbers(*m_frame, numbers);
}

TestWindow::~TestWindow()
{
	m_frame->Destroy();
	PaintAll();
}

void TestWindow::Press(int buttonId)
{
	PressButton(*m_frame, buttonId);
	PaintAll();
}

OwnScreen::OwnScreen() : m_server(StartScreen()), m_before(std::getenv("DISPLAY"))
{
	setenv("DISPLAY", WaitForDisplay(*m_server).c_str(), 1);
}

OwnScreen::~OwnScreen()
{
	setenv("DISPLAY", m_before.c_str(), 1);
}

void OwnScreen::End()
{
	m_server->SendSignal(SIGTERM);
	(void)m_server->WaitForEnd();
}

WindowManager::WindowManager()
    : m_program(std::make_unique<Program>("/usr/bin/openbox",
          std::vector<std::string>{"--config-file", "/dev/null", "--startup", "/bin/echo ready"}))
{
	m_program->WaitFor("ready");
}

WindowManager::~WindowManager()
{
	m_program->SendSignal(SIGTERM);
	(void)m_program->WaitForEnd();
}

void PaintAll()
{
	for (int i = 0; i < 3; ++i) { // sizes come from the screen, and bring further ones about
		wxTheApp->ProcessPendingEvents();
		wxYield();
		wxTheApp->ProcessIdle();
	}
}

wxImage TakePicture(wxWindow& window)
{
	PaintAll();
	wxMilliSleep(50); // the toolkit shows what it has painted only some 60 times a second
	PaintAll();
	const wxSize size = window.GetClientSize();
	wxBitmap picture(size);
	wxClientDC from(&window);
	wxMemoryDC(picture).Blit(wxPoint(), size, &from, wxPoint());
	return picture.ConvertToImage();
}

TextSize::TextSize(int points)
{
	g_hasOtherTexts = true;
	SetDesktop("gtk-font-name", ("Sans " + std::to_string(points)).c_str());
}

TextSize::~TextSize()
{
	SetDesktop("gtk-font-name", nullptr);
	g_hasOtherTexts = false;
}

DarkTheme::DarkTheme()
{
	SetDesktop("gtk-theme-name", "HighContrastInverse");
}

DarkTheme::~DarkTheme()
{
	SetDesktop("gtk-theme-name", nullptr);
}
