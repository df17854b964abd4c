/*
 * Finds windows by title over an X connection apart from the toolkit's, and closes, resizes or
 * focuses them. The search looks at the direct children of the root window, and WaitForWindow
 * repeats it until one fits or PATIENCE is over. A window may vanish between search and request,
 * so the functions that search hold an ErrorsIgnored meanwhile.
 */
#include "support/window/OtherWindows.h"

#include <array>
#include <chrono>
#include <memory>
#include <span>
#include <stdexcept>
#include <thread>
#include <vector>

#include <wx/uiaction.h>

#include <X11/Xatom.h>
#include <X11/Xlib.h>
#include <X11/keysym.h>

#include "support/Patience.h"

namespace {

using Connection = std::unique_ptr<Display, int (*)(Display*)>;

Connection Connect()
{
	// nullptr stands for the variable DISPLAY, read anew for each connection: after a change of it
	// the search goes to the other screen.
	return {XOpenDisplay(nullptr), XCloseDisplay};
}

std::string GetTitle(Display* display, Window window)
{
	Atom type = None;
	int format = 0;
	unsigned long length = 0;
	unsigned long rest = 0;
	unsigned char* text = nullptr;
	// The length counts units of 4 bytes, so up to 4000 bytes of the title are read. Xlib adds a
	// zero byte, which lets the text be used as a C string.
	XGetWindowProperty(display, window, XInternAtom(display, "_NET_WM_NAME", False), 0, 1000, False,
	    AnyPropertyType, &type, &format, &length, &rest, &text);
	const std::string title = text == nullptr ? "" : reinterpret_cast<const char*>(text);
	XFree(text);
	return title;
}

/// Those that are to be seen.
std::vector<Window> FindWindows(Display* display, const std::string& title)
{
	Window root = 0;
	Window parent = 0;
	Window* children = nullptr;
	unsigned count = 0;
	XQueryTree(display, DefaultRootWindow(display), &root, &parent, &children, &count);
	std::vector<Window> found;
	for (const Window window : std::span(children, count)) {
		XWindowAttributes attributes{};
		// The attributes are 0 for a window that has gone since the list was made.
		if (XGetWindowAttributes(display, window, &attributes) != 0 && attributes.map_state == IsViewable &&
		    GetTitle(display, window).find(title) != std::string::npos) {
			found.push_back(window);
		}
	}
	XFree(children);
	return found;
}

/// The topmost.
Window WaitForWindow(Display* display, const std::string& title)
{
	const auto end = std::chrono::steady_clock::now() + PATIENCE;
	while (std::chrono::steady_clock::now() < end) {
		if (const std::vector<Window> windows = FindWindows(display, title); !windows.empty()) {
			// XQueryTree lists windows from the bottom of the stack to the top.
			return windows.back();
		}
		std::this_thread::sleep_for(std::chrono::milliseconds(10));
	}
	throw std::runtime_error("no window has the title " + title);
}

/// Windows may go at any time.
class ErrorsIgnored {
public:
	// Xlib's usual handler ends the process. The handler counts for the whole process, not for one
	// connection, so the previous one must come back.
	ErrorsIgnored() : m_previous(XSetErrorHandler([](Display*, XErrorEvent*) { return 0; })) {}
	~ErrorsIgnored() { XSetErrorHandler(m_previous); }
	ErrorsIgnored(const ErrorsIgnored&) = delete;
	ErrorsIgnored& operator=(const ErrorsIgnored&) = delete;

private:
	XErrorHandler m_previous;
};

} // namespace

bool HasOtherWindow(const std::string& title)
{
	const ErrorsIgnored ignored;
	return !FindWindows(Connect().get(), title).empty();
}

void WaitForOtherWindow(const std::string& title)
{
	const ErrorsIgnored ignored;
	(void)WaitForWindow(Connect().get(), title);
}

void CloseOtherWindow(const std::string& title)
{
	// Declared before the connection and so destroyed after it: errors that arrive while it closes
	// are ignored, too.
	const ErrorsIgnored ignored;
	const Connection display = Connect();
	const Window window = WaitForWindow(display.get(), title);
	// Asks the program to close its window, so it may still put a question or refuse.
	XEvent event{};
	event.xclient.type = ClientMessage;
	event.xclient.window = window;
	event.xclient.message_type = XInternAtom(display.get(), "WM_PROTOCOLS", False);
	event.xclient.format = 32;
	event.xclient.data.l[0] = static_cast<long>(XInternAtom(display.get(), "WM_DELETE_WINDOW", False));
	// Without an event mask the message goes to the program that made the window.
	XSendEvent(display.get(), window, False, NoEventMask, &event);
	// Waits until the server has dealt with the request, so that an error of it arrives while it
	// is still ignored.
	XSync(display.get(), False);
}

void ResizeOtherWindow(const std::string& title, unsigned width, unsigned height)
{
	const ErrorsIgnored ignored;
	const Connection display = Connect();
	XResizeWindow(display.get(), WaitForWindow(display.get(), title), width, height);
	XSync(display.get(), False);
}

void FocusOtherWindow(const std::string& title)
{
	const ErrorsIgnored ignored;
	const Connection display = Connect();
	XSetInputFocus(display.get(), WaitForWindow(display.get(), title), RevertToPointerRoot, CurrentTime);
	XSync(display.get(), False);
}

void MakeAltUsable()
{
	const Connection display = Connect();
	// One key gets both symbols: Alt alone, and Meta together with Shift.
	std::array<KeySym, 2> symbols{XK_Alt_L, XK_Meta_L};
	XChangeKeyboardMapping(display.get(), XKeysymToKeycode(display.get(), XK_Alt_L),
	    static_cast<int>(symbols.size()), symbols.data(), 1);
	XSync(display.get(), False);
}

void PressKeyInOtherWindow(const std::string& title, int key, int modifiers)
{
	FocusOtherWindow(title);
	// Unlike PressKeyAtFocus this doesn't wait until the key has been handled; a caller has to
	// look for its effect.
	wxUIActionSimulator().Char(key, modifiers);
}
