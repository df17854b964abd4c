#pragma once

#include <array>
#include <concepts>
#include <cstdint>
#include <span>
#include <string>
#include <type_traits>
#include <utility>
#include <vector>

#include <wx/string.h>

#include "data/MD4Hash.h"
#include "libs/ec/cpp/ECBytes.h"
#include "libs/ec/cpp/ECCodes.h"
#include "libs/ec/cpp/ECValueMap.h"
#include "libs/i2p/I2PAddress.h"

struct ECIPv4Endpoint {
	std::array<uint8_t, 4> address{};
	uint16_t port = 0;

	friend bool operator==(const ECIPv4Endpoint&, const ECIPv4Endpoint&) = default;
};

/// One node of a remote-control message: a name, a typed value, and child tags in their order.
///
/// A getter that doesn't fit the value answers zero or an empty text. That is a failed assertion for a tag of
/// our own, and a debug line for one that a peer sent.
class CECTag {
public:
	/// The largest number of children that a message can count.
	static constexpr std::size_t MAX_CHILDREN = 65534;

	/// Nothing: what a look-up answers for a child that isn't there.
	CECTag() = default;

	/// Raw bytes.
	CECTag(uint16_t name, std::span<const uint8_t> data) : CECTag(name, EC_TAGTYPE_CUSTOM, data) {}
	/// A number, in the smallest of the four types that holds it.
	template <std::unsigned_integral T>
	CECTag(uint16_t name, T value) : CECTag(name, IntegerTag{}, static_cast<uint64_t>(value))
	{
	}
	/// A negative number has no written form: cast to the unsigned type that is meant.
	template <std::signed_integral T>
	CECTag(uint16_t name, T value) = delete;
	/// @param digits that the written number keeps; 17 lose nothing
	CECTag(uint16_t name, double value, int digits = 6);
	CECTag(uint16_t name, const wxString& text);
	CECTag(uint16_t name, const wchar_t* text) : CECTag(name, wxString(text)) {}
	CECTag(uint16_t name, const std::string& utf8);
	CECTag(uint16_t name, const char* utf8) : CECTag(name, std::string(utf8)) {}
	CECTag(uint16_t name, const CMD4Hash& hash);
	CECTag(uint16_t name, const CI2PAddress& destination);
	CECTag(uint16_t name, const ECIPv4Endpoint& endpoint);

	/// As a peer sent it: the type may be unknown and the bytes may not fit it.
	[[nodiscard]] static CECTag Received(
	    uint16_t name, uint8_t type, std::span<const uint8_t> value, std::vector<CECTag> children);

	/// Equal children in another order make another tag.
	[[nodiscard]] bool operator==(const CECTag& other) const;

	[[nodiscard]] uint16_t GetTagName() const { return m_name; }
	[[nodiscard]] uint8_t GetType() const { return m_dataType; }
	[[nodiscard]] uint32_t GetTagDataLen() const { return m_data.Size(); }
	/// The bytes of a raw tag.
	[[nodiscard]] std::span<const uint8_t> GetTagData() const;
	/// The bytes of any tag, as they are sent.
	[[nodiscard]] std::span<const uint8_t> GetRawValue() const { return m_data; }

	[[nodiscard]] uint64_t GetInt() const;
	[[nodiscard]] double GetDoubleData() const;
	[[nodiscard]] wxString GetStringData() const;
	[[nodiscard]] std::string GetStringDataSTL() const; ///< UTF-8
	[[nodiscard]] CMD4Hash GetMD4Data() const;
	/// Throws CI2PAddress::DataFormatException for a destination that we can't use.
	[[nodiscard]] CI2PAddress GetAddressData() const;
	[[nodiscard]] ECIPv4Endpoint GetIPv4Data() const;

	/// Only a text tag changes.
	void SetStringData(const wxString& text);

	[[nodiscard]] const std::vector<CECTag>& GetChildren() const& { return m_tagList; }
	[[nodiscard]] std::vector<CECTag> GetChildren() && { return std::move(m_tagList); }
	/// Makes room for so many, which helps when there are thousands.
	void ReserveChildren(std::size_t count) { m_tagList.reserve(count); }
	/// Moves the tag to the end of the children. References to the other children are worthless afterwards.
	/// @param valuemap what the receiver knows already: a tag that stands there is left out
	/// @return false when the tag was left out, and is unchanged
	bool AddTag(CECTag&& tag, CECValueMap* valuemap = nullptr);
	template <typename T>
	void AddTagIfChanged(uint16_t name, const T& value, CECValueMap* valuemap = nullptr)
	{
		if (valuemap == nullptr || valuemap->Update(name, value)) {
			AddTag(CECTag(name, value));
		}
	}

	/// The first child of that name, or null.
	[[nodiscard]] const CECTag* GetTagByName(uint16_t name) const;
	[[nodiscard]] CECTag* GetTagByName(uint16_t name);
	/// The first child of that name, or a tag without a value.
	[[nodiscard]] const CECTag& GetTagByNameSafe(uint16_t name) const;

	/// Stores the value of a child, if it is there.
	template <typename T>
	bool AssignIfExist(uint16_t name, T& target) const
	{
		const CECTag* tag = GetTagByName(name);
		if (tag != nullptr) {
			tag->Get(target);
		}
		return tag != nullptr;
	}
	/// The value of a child, zero when it isn't there; stored as well, if it is.
	template <typename T>
	T AssignIfExist(uint16_t name, T* target = nullptr) const
	{
		T value{};
		if (AssignIfExist(name, value) && target != nullptr) {
			*target = value;
		}
		return value;
	}

	/// Bytes of the value and the children when every number is written in full width.
	[[nodiscard]] std::size_t GetTagLen() const;
	/// What stands before them, in full width too.
	[[nodiscard]] static constexpr std::size_t GetHeaderLen(bool hasChildren) { return hasChildren ? 9 : 7; }

private:
	struct IntegerTag {};
	CECTag(uint16_t name, IntegerTag, uint64_t value);

	CECTag(uint16_t name, ECTagType type, std::span<const uint8_t> data)
	    : m_data(data), m_name(name), m_dataType(type)
	{
	}

	[[nodiscard]] bool Holds(ECTagType type, std::size_t size) const;
	void CheckWidth(std::size_t width) const;

	template <std::integral T>
	void Get(T& value) const
	{
		if constexpr (std::is_same_v<T, bool>) {
			value = GetInt() != 0;
		} else {
			CheckWidth(sizeof value);
			value = static_cast<T>(GetInt());
		}
	}
	void Get(double& value) const { value = GetDoubleData(); }
	void Get(float& value) const { value = static_cast<float>(GetDoubleData()); }
	void Get(wxString& value) const { value = GetStringData(); }
	void Get(std::string& value) const { value = GetStringDataSTL(); }
	void Get(CMD4Hash& value) const { value = GetMD4Data(); }
	void Get(CI2PAddress& value) const { value = GetAddressData(); }

	[[no_unique_address]] CECBytes m_data; // leaves room for the next three
	uint16_t m_name = 0;
	uint8_t m_dataType = EC_TAGTYPE_UNKNOWN;
	bool m_received = false;
	std::vector<CECTag> m_tagList;
};

/// A tag without a value: a flag, or a container for children.
class CECEmptyTag : public CECTag {
public:
	explicit CECEmptyTag(uint16_t name) : CECTag(name, std::span<const uint8_t>()) {}
};
