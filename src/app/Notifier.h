#pragma once

#include <memory>
#include <tuple>
#include <type_traits>
#include <utility>

#include <wx/event.h>

namespace VarkNotify {

/// A function call that can travel to the main thread.
class CVarkNotiferBase {
public:
	virtual ~CVarkNotiferBase() = default;
	virtual void Notify() const = 0;
	[[nodiscard]] virtual std::unique_ptr<CVarkNotiferBase> Clone() const = 0;
};

/// Holds copies of the arguments. What a pointer among them points to must outlive the call.
template <typename... Args>
class CVarkNotifier : public CVarkNotiferBase {
public:
	using Function = void (*)(Args...);

	explicit CVarkNotifier(Function function, std::type_identity_t<std::decay_t<Args>>... args)
	    : m_function(function), m_args(std::move(args)...)
	{
	}

	void Notify() const override { std::apply(m_function, m_args); }
	[[nodiscard]] std::unique_ptr<CVarkNotiferBase> Clone() const override
	{
		return std::make_unique<CVarkNotifier>(*this);
	}

private:
	Function m_function;
	std::tuple<std::decay_t<Args>...> m_args;
};

using CVarkNotifier0 = CVarkNotifier<>;
template <typename T>
using CVarkNotifier1 = CVarkNotifier<T>;
template <typename T1, typename T2>
using CVarkNotifier2 = CVarkNotifier<T1, T2>;
template <typename T1, typename T2, typename T3>
using CVarkNotifier3 = CVarkNotifier<T1, T2, T3>;

/// Carries one notifier through the event loop to the application object, which calls Notify.
class CVarkGUIEvent : public wxEvent {
public:
	explicit CVarkGUIEvent(std::unique_ptr<const CVarkNotiferBase> notifier);

	void Notify() const { m_functor->Notify(); }
	[[nodiscard]] wxEvent* Clone() const override { return new CVarkGUIEvent(*this); }

private:
	std::shared_ptr<const CVarkNotiferBase> m_functor;
};

/// Runs the call on the main thread: at once when this is the main thread, else soon and in the order of
/// posting. Any thread.
void HandleNotification(const CVarkNotiferBase& notifier);
/// The same, but never before the current event handler has returned.
void HandleNotificationAlways(const CVarkNotiferBase& notifier);

} // namespace VarkNotify

wxDECLARE_EVENT(EVT_VARK_NOTIFY, VarkNotify::CVarkGUIEvent);
