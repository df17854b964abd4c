#pragma once

#include <mutex>
#include <set>
#include <span>

#include "app/Observable.h"

/// What has happened to a queue, and to which of its entries.
template <typename T>
class CQueueEvent {
public:
	enum Kind {
		Starting, ///< the receiver is attached now
		Ending,   ///< the receiver is detached now
		Inserted,
		Removed,
		Cleared,
		Initial, ///< all entries, for a new observer
	};

	/// The values must last as long as the event.
	explicit CQueueEvent(Kind kind, std::span<const T> values = {}) : m_kind(kind), m_values(values) {}
	CQueueEvent(Kind kind, const T& value) : CQueueEvent(kind, std::span(&value, 1)) {}

	[[nodiscard]] Kind GetKind() const { return m_kind; }
	[[nodiscard]] std::span<const T> GetValues() const { return m_values; }

private:
	Kind m_kind;
	std::span<const T> m_values;
};

/// A list whose observers learn of every entry that comes or goes. The class built on it holds the entries
/// and sends the events; its ObserverAdded calls the one here, then sends the new observer an Initial event.
template <typename T>
class CObservableQueue : public CObservable<CQueueEvent<T>> {
public:
	using EventType = CQueueEvent<T>;
	using typename CObservable<EventType>::ObserverType;

	~CObservableQueue() override { this->RemoveAllObservers(); }

protected:
	void ObserverAdded(ObserverType* observer) override
	{
		this->NotifyObserver(EventType(EventType::Starting), observer);
	}
	void ObserverRemoved(ObserverType* observer) override
	{
		this->NotifyObserver(EventType(EventType::Ending), observer);
	}
};

/// Walks a queue that changes meanwhile: it returns every entry that is in the queue, once. An entry that is
/// added during the walk is still visited, one that is removed is not. For pointers and other values whose
/// default stands for none.
template <typename T>
class CQueueObserver : public CObserver<CQueueEvent<T>> {
public:
	/// An entry that was not returned yet, or T() at the end.
	[[nodiscard]] T GetNext()
	{
		const std::scoped_lock lock(m_mutex);
		return m_pending.empty() ? T() : m_pending.extract(m_pending.begin()).value();
	}

	[[nodiscard]] std::size_t GetRemaining() const
	{
		const std::scoped_lock lock(m_mutex);
		return m_pending.size();
	}

	/// Whether it is attached to a queue.
	[[nodiscard]] bool IsActive() const
	{
		const std::scoped_lock lock(m_mutex);
		return m_owner != nullptr;
	}

	/// Begins the walk again.
	void Reset()
	{
		if (CObservable<CQueueEvent<T>>* owner = Owner()) {
			owner->RemoveObserver(this);
			owner->AddObserver(this);
		}
	}

protected:
	void ReceiveNotification(CObservable<CQueueEvent<T>>* subject, const CQueueEvent<T>& event) override
	{
		const std::scoped_lock lock(m_mutex);
		switch (event.GetKind()) {
		case CQueueEvent<T>::Starting:
			wxASSERT_MSG(m_owner == nullptr, "An observer walks one queue at a time.");
			m_owner = subject;
			break;
		case CQueueEvent<T>::Ending:
			m_owner = nullptr;
			m_pending.clear();
			break;
		case CQueueEvent<T>::Inserted:
		case CQueueEvent<T>::Initial:
			m_pending.insert(event.GetValues().begin(), event.GetValues().end());
			break;
		case CQueueEvent<T>::Removed:
			for (const T& value : event.GetValues()) {
				m_pending.erase(value);
			}
			break;
		case CQueueEvent<T>::Cleared:
			m_pending.clear();
			break;
		}
	}

private:
	CObservable<CQueueEvent<T>>* Owner() const
	{
		const std::scoped_lock lock(m_mutex);
		return m_owner;
	}

	mutable std::mutex m_mutex;
	std::set<T> m_pending;
	CObservable<CQueueEvent<T>>* m_owner = nullptr;
};
