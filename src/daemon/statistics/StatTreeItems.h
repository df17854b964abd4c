#pragma once

#include <ctime>
#include <functional>
#include <variant>

#include "daemon/statistics/PreciseRateCounter.h"
#include "daemon/statistics/StatTreeItemBase.h"

// The kinds of lines in the statistics tree. Each holds, or finds, its numbers and knows how they are sent.

/// A number that goes up and down.
class CStatTreeItemCounter : public CStatTreeItemBase {
public:
	explicit CStatTreeItemCounter(
	    const wxString& label, unsigned flags = 0, ECStatValueType type = ECStatValueType::NumberText)
	    : CStatTreeItemBase(label, flags), m_type(type)
	{
	}

	void Add(uint64_t amount = 1) { m_count += amount; }
	void Subtract(uint64_t amount = 1);
	void Set(uint64_t count) { m_count = count; }
	[[nodiscard]] uint64_t GetCount() const override { return m_count; }

protected:
	[[nodiscard]] bool IsVisible() const override { return m_count != 0 || !HasFlag(HIDE_WHEN_ZERO); }
	void AddECValues(CECTag& tag, std::chrono::milliseconds now) const override;

private:
	uint64_t m_count = 0;
	ECStatValueType m_type;
};

/// File bytes of this run, and in brackets those of all times.
class CStatTreeItemUlDlCounter : public CStatTreeItemCounter {
public:
	CStatTreeItemUlDlCounter(const wxString& label, std::function<uint64_t()> allTime)
	    : CStatTreeItemCounter(label, SORTED), m_allTime(std::move(allTime))
	{
	}

	[[nodiscard]] uint64_t GetAllTime() const { return m_allTime(); }

protected:
	void AddECValues(CECTag& tag, std::chrono::milliseconds now) const override;

private:
	std::function<uint64_t()> m_allTime;
};

/// Counts for the percentages of its children.
class CStatTreeItemHiddenCounter : public CStatTreeItemCounter {
public:
	using CStatTreeItemCounter::CStatTreeItemCounter;

protected:
	void AddECValues(CECTag&, std::chrono::milliseconds) const override {}
};

/// Counts connections and shows those after the first.
class CStatTreeItemReconnects : public CStatTreeItemCounter {
public:
	using CStatTreeItemCounter::CStatTreeItemCounter;

protected:
	void AddECValues(CECTag& tag, std::chrono::milliseconds now) const override;
};

/// Remembers its highest count.
class CStatTreeItemCounterMax : public CStatTreeItemBase {
public:
	using CStatTreeItemBase::CStatTreeItemBase;

	void Set(uint64_t count);
	[[nodiscard]] uint64_t GetMax() const { return m_max; }

protected:
	void AddECValues(CECTag& tag, std::chrono::milliseconds now) const override;

private:
	uint64_t m_count = 0;
	uint64_t m_max = 0;
};

/// Shows the highest count of another line.
class CStatTreeItemPeakConnections : public CStatTreeItemBase {
public:
	CStatTreeItemPeakConnections(const wxString& label, const CStatTreeItemCounterMax& connections)
	    : CStatTreeItemBase(label), m_connections(connections)
	{
	}

protected:
	void AddECValues(CECTag& tag, std::chrono::milliseconds now) const override;

private:
	const CStatTreeItemCounterMax& m_connections;
};

/// The bytes of packets of one kind, and in brackets how many packets there were.
class CStatTreeItemPackets : public CStatTreeItemBase {
public:
	using CStatTreeItemBase::CStatTreeItemBase;

	void AddPacket(uint32_t bytes);

protected:
	struct Traffic {
		uint64_t packets = 0;
		uint64_t bytes = 0;
	};
	[[nodiscard]] virtual Traffic GetTraffic() const { return m_traffic; }
	void AddECValues(CECTag& tag, std::chrono::milliseconds now) const override;

private:
	friend class CStatTreeItemPacketTotals;
	Traffic m_traffic;
};

/// Its own packets and those of other lines.
class CStatTreeItemPacketTotals : public CStatTreeItemPackets {
public:
	using CStatTreeItemPackets::CStatTreeItemPackets;

	void Include(const CStatTreeItemPackets& packets) { m_others.push_back(&packets); }

protected:
	[[nodiscard]] Traffic GetTraffic() const override;

private:
	std::vector<const CStatTreeItemPackets*> m_others;
};

/// The time since an event.
class CStatTreeItemTimer : public CStatTreeItemBase {
public:
	using CStatTreeItemBase::CStatTreeItemBase;

	void Start(std::chrono::milliseconds now) { m_start = now; }
	void Stop() { m_start.reset(); }
	[[nodiscard]] bool IsRunning() const { return m_start.has_value(); }
	/// Whole seconds, 0 while it doesn't run.
	[[nodiscard]] uint32_t GetSeconds(std::chrono::milliseconds now) const;

protected:
	[[nodiscard]] bool IsVisible() const override { return IsRunning() || !HasFlag(HIDE_WHEN_ZERO); }
	void AddECValues(CECTag& tag, std::chrono::milliseconds now) const override;

private:
	std::optional<std::chrono::milliseconds> m_start;
};

/// One count divided by another; hidden while there is nothing to divide by.
class CStatTreeItemAverage : public CStatTreeItemBase {
public:
	CStatTreeItemAverage(const wxString& label, const CStatTreeItemCounter& dividend,
	    const CStatTreeItemCounter& divisor, ECStatValueType type)
	    : CStatTreeItemBase(label), m_dividend(dividend), m_divisor(divisor), m_type(type)
	{
	}

protected:
	[[nodiscard]] bool IsVisible() const override { return m_divisor.GetCount() != 0; }
	void AddECValues(CECTag& tag, std::chrono::milliseconds now) const override;

private:
	const CStatTreeItemCounter& m_dividend;
	const CStatTreeItemCounter& m_divisor;
	ECStatValueType m_type;
};

/// What was counted for each second since a timer was started.
class CStatTreeItemAverageSpeed : public CStatTreeItemBase {
public:
	CStatTreeItemAverageSpeed(
	    const wxString& label, const CStatTreeItemCounter& bytes, const CStatTreeItemTimer& timer)
	    : CStatTreeItemBase(label), m_bytes(bytes), m_timer(timer)
	{
	}

protected:
	void AddECValues(CECTag& tag, std::chrono::milliseconds now) const override;

private:
	const CStatTreeItemCounter& m_bytes;
	const CStatTreeItemTimer& m_timer;
};

/// The highest rate of this run.
class CStatTreeItemRateCounter : public CStatTreeItemBase, public CPreciseRateCounter {
public:
	CStatTreeItemRateCounter(
	    const wxString& label, std::chrono::milliseconds window, std::chrono::milliseconds now)
	    : CStatTreeItemBase(label), CPreciseRateCounter(window, now)
	{
	}

protected:
	void AddECValues(CECTag& tag, std::chrono::milliseconds now) const override;
};

/// How much goes out for what comes in, in this run and in brackets in all times.
class CStatTreeItemRatio : public CStatTreeItemBase {
public:
	CStatTreeItemRatio(const wxString& label, const CStatTreeItemUlDlCounter& uploaded,
	    const CStatTreeItemUlDlCounter& downloaded)
	    : CStatTreeItemBase(label), m_uploaded(uploaded), m_downloaded(downloaded)
	{
	}

protected:
	void AddECValues(CECTag& tag, std::chrono::milliseconds now) const override;

private:
	const CStatTreeItemUlDlCounter& m_uploaded;
	const CStatTreeItemUlDlCounter& m_downloaded;
};

/// All clients, and those whose program we know.
class CStatTreeItemTotalClients : public CStatTreeItemBase {
public:
	CStatTreeItemTotalClients(
	    const wxString& label, const CStatTreeItemCounter& known, const CStatTreeItemCounter& unknown)
	    : CStatTreeItemBase(label), m_known(known), m_unknown(unknown)
	{
	}

protected:
	void AddECValues(CECTag& tag, std::chrono::milliseconds now) const override;

private:
	const CStatTreeItemCounter& m_known;
	const CStatTreeItemCounter& m_unknown;
};

/// How often something happened, and when last.
class CStatTreeItemMaxConnLimitReached : public CStatTreeItemBase {
public:
	using CStatTreeItemBase::CStatTreeItemBase;

	void Count(std::time_t when);

protected:
	void AddECValues(CECTag& tag, std::chrono::milliseconds now) const override;

private:
	uint32_t m_count = 0;
	std::time_t m_last = 0;
};

/// A number that is set before the tree is shown.
class CStatTreeItemSimple : public CStatTreeItemBase {
public:
	using Value = std::variant<uint64_t, double>;
	CStatTreeItemSimple(const wxString& label, Value value) : CStatTreeItemBase(label), m_value(value) {}

	void SetValue(Value value) { m_value = value; }

protected:
	void AddECValues(CECTag& tag, std::chrono::milliseconds now) const override;

private:
	Value m_value;
};
