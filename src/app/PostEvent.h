#pragma once

#include <memory>
#include <utility>

#include <wx/event.h>

/// Hands an event to the application object, whose handler runs on the main thread. Any thread.
void PostToApplication(std::unique_ptr<wxEvent> event);

template <typename Event, typename... Args>
void PostToApplication(Args&&... args)
{
	PostToApplication(std::make_unique<Event>(std::forward<Args>(args)...));
}
