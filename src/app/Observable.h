#pragma once

#include <mutex>
#include <set>

#include <wx/debug.h>

template <typename Event>
class CObservable;

/// Hears what happens to the subjects that it is attached to. It detaches itself at its end.
template <typename Event>
class CObserver {
public:
	CObserver() = default;
	virtual ~CObserver();
	CObserver(const CObserver&) = delete;
	CObserver& operator=(const CObserver&) = delete;

protected:
	/// May attach and detach observers, itself included.
	virtual void ReceiveNotification(CObservable<Event>* subject, const Event& event) = 0;

private:
	friend class CObservable<Event>;

	std::mutex m_mutex;
	std::set<CObservable<Event>*> m_subjects;
};

/// Tells its observers what happens to it. Any thread may call it, but a subject and its observer must not be
/// destroyed on two threads at once.
template <typename Event>
class CObservable {
public:
	using ObserverType = CObserver<Event>;

	CObservable() = default;
	virtual ~CObservable();
	CObservable(const CObservable&) = delete;
	CObservable& operator=(const CObservable&) = delete;

	/// False when it is attached already.
	bool AddObserver(ObserverType* observer);
	/// False when it is not attached. Afterwards it hears nothing more.
	bool RemoveObserver(ObserverType* observer);

protected:
	void NotifyObservers(const Event& event);
	void NotifyObserver(const Event& event, ObserverType* observer);
	void RemoveAllObservers();

	virtual void ObserverAdded(ObserverType* /*observer*/) {}
	virtual void ObserverRemoved(ObserverType* /*observer*/) {}

private:
	friend class CObserver<Event>;

	void Forget(ObserverType* observer);

	std::recursive_mutex m_mutex; ///< also held while observers are told, who may call back
	std::set<ObserverType*> m_observers;
};

template <typename Event>
CObserver<Event>::~CObserver()
{
	for (CObservable<Event>* subject : m_subjects) {
		subject->Forget(this);
	}
}

template <typename Event>
CObservable<Event>::~CObservable()
{
	for (ObserverType* observer : m_observers) {
		const std::scoped_lock lock(observer->m_mutex);
		observer->m_subjects.erase(this);
	}
}

template <typename Event>
bool CObservable<Event>::AddObserver(ObserverType* observer)
{
	wxCHECK_MSG(observer != nullptr, false, "o");
	const std::scoped_lock lock(m_mutex);
	if (!m_observers.insert(observer).second) {
		return false;
	}
	{
		const std::scoped_lock observerLock(observer->m_mutex);
		observer->m_subjects.insert(this);
	}
	ObserverAdded(observer);
	return true;
}

template <typename Event>
bool CObservable<Event>::RemoveObserver(ObserverType* observer)
{
	wxCHECK_MSG(observer != nullptr, false, "o");
	const std::scoped_lock lock(m_mutex);
	if (m_observers.erase(observer) == 0) {
		return false;
	}
	{
		const std::scoped_lock observerLock(observer->m_mutex);
		observer->m_subjects.erase(this);
	}
	ObserverRemoved(observer);
	return true;
}

template <typename Event>
void CObservable<Event>::RemoveAllObservers()
{
	const std::scoped_lock lock(m_mutex);
	while (!m_observers.empty()) {
		RemoveObserver(*m_observers.begin());
	}
}

template <typename Event>
void CObservable<Event>::NotifyObservers(const Event& event)
{
	const std::scoped_lock lock(m_mutex);
	for (ObserverType* observer : std::set(m_observers)) {
		if (m_observers.contains(observer)) { // an earlier one may have detached it
			observer->ReceiveNotification(this, event);
		}
	}
}

template <typename Event>
void CObservable<Event>::NotifyObserver(const Event& event, ObserverType* observer)
{
	observer->ReceiveNotification(this, event);
}

template <typename Event>
void CObservable<Event>::Forget(ObserverType* observer)
{
	const std::scoped_lock lock(m_mutex);
	m_observers.erase(observer);
}
