/*
 * Lets walkers go through a queue that changes under them. The queue changes its own list and then
 * sends an event, and each walker keeps its own list of what is still to come. The tests also
 * destroy queue and observers in either order, and detach an observer while an event is being
 * delivered.
 */
#include <optional>

#include <gtest/gtest.h>

#include "daemon/runtime/ObservableQueue.h"

namespace {

/// A queue of numbers from 1 on; 0 stands for none.
class Numbers : public CObservableQueue<int> {
public:
	void Add(int value)
	{
		m_values.push_back(value);
		NotifyObservers(EventType(EventType::Inserted, value));
	}
	void Remove(int value)
	{
		std::erase(m_values, value);
		NotifyObservers(EventType(EventType::Removed, value));
	}
	void Clear()
	{
		m_values.clear();
		NotifyObservers(EventType(EventType::Cleared));
	}

protected:
	// A new observer gets the present content as an Initial event, since it has missed the events
	// that built it.
	void ObserverAdded(ObserverType* observer) override
	{
		CObservableQueue::ObserverAdded(observer);
		NotifyObserver(EventType(EventType::Initial, m_values), observer);
	}

private:
	std::vector<int> m_values{1, 2, 3};
};

std::vector<int> Rest(CQueueObserver<int>& walker)
{
	std::vector<int> rest;
	// A zero ends the walk, so the queue itself must never contain one.
	while (const int value = walker.GetNext()) {
		rest.push_back(value);
	}
	return rest;
}

} // namespace

TEST(ObservableQueue, AWalkSeesWhatIsInTheQueueAndNothingTwice)
{
	Numbers queue;
	CQueueObserver<int> walker;
	EXPECT_TRUE(queue.AddObserver(&walker));
	EXPECT_FALSE(queue.AddObserver(&walker));
	EXPECT_EQ(walker.GetRemaining(), 3U);
	EXPECT_EQ(walker.GetNext(), 1);
	// 1 has been taken already, 2 goes before its turn and 4 joins at the end, which leaves 3 and
	// 4.
	queue.Remove(2);
	queue.Add(4);
	EXPECT_EQ(Rest(walker), (std::vector{3, 4}));

	walker.Reset();
	EXPECT_EQ(Rest(walker), (std::vector{1, 3, 4}));

	walker.Reset();
	queue.Clear();
	queue.Add(5);
	EXPECT_EQ(Rest(walker), std::vector{5});
}

TEST(ObservableQueue, EitherSideMayGoFirst)
{
	// The optional allows the queue to be destroyed while the walker still lives.
	std::optional<Numbers> queue(std::in_place);
	CQueueObserver<int> walker;
	queue->AddObserver(&walker);
	{
		// It goes out of scope while still attached. If it did not detach itself, the Add below
		// would notify a destroyed object.
		CQueueObserver<int> shortLived;
		queue->AddObserver(&shortLived);
	}
	queue->Add(4);
	EXPECT_TRUE(walker.IsActive());
	queue.reset();
	EXPECT_FALSE(walker.IsActive());
	EXPECT_EQ(walker.GetRemaining(), 0U);
}

TEST(ObservableQueue, AnObserverMayDetachAnotherWhileItIsTold)
{
	// Two of these try to detach each other on the first insertion. Whichever is told first
	// silences the other, so together they hear one event, in whatever order the queue tells them.
	struct Jealous : CObserver<CQueueEvent<int>> {
		// Takes the address of a pointer because the first object is built before its rival
		// exists. The pointers are filled in before either one is attached.
		Jealous(Numbers& numbers, CObserver<CQueueEvent<int>>** other) : queue(numbers), rival(other) {}
		void ReceiveNotification(CObservable<CQueueEvent<int>>*, const CQueueEvent<int>& event) override
		{
			if (event.GetKind() == CQueueEvent<int>::Inserted) {
				++heard;
				queue.RemoveObserver(*rival);
			}
		}
		Numbers& queue;
		CObserver<CQueueEvent<int>>** rival;
		int heard = 0;
	};
	Numbers queue;
	CObserver<CQueueEvent<int>>* first = nullptr;
	CObserver<CQueueEvent<int>>* second = nullptr;
	Jealous a(queue, &second);
	Jealous b(queue, &first);
	first = &a;
	second = &b;
	queue.AddObserver(&a);
	queue.AddObserver(&b);
	queue.Add(4);
	EXPECT_EQ(a.heard + b.heard, 1);
}
