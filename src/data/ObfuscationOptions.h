#pragma once

#include <cstdint>

/// Whether somebody takes connections whose protocol is hidden. Each counts only with the one before it.
struct ObfuscationOptions {
	bool isSupported = false;
	bool isRequested = false;
	bool isRequired = false;

	/// In the byte that tells them, when the user hash stands behind it.
	static constexpr uint8_t HAS_USER_HASH = 0x80;

	/// As messages, links and files tell it, in the lowest three bits.
	[[nodiscard]] static constexpr ObfuscationOptions FromByte(uint64_t byte)
	{
		return {
		    .isSupported = (byte & 1) != 0, .isRequested = (byte & 3) == 3, .isRequired = (byte & 7) == 7};
	}
	[[nodiscard]] constexpr uint8_t ToByte() const
	{
		return !isSupported ? 0 : !isRequested ? 1 : !isRequired ? 3 : 7;
	}
};

enum class CallForm : uint8_t {
	Plain,
	Hidden,
	Impossible, ///< one side insists on hiding, and the other one can't
};

/// How a peer is called.
/// @param isHashKnown his user hash: nothing can be hidden without it
[[nodiscard]] constexpr CallForm ChooseCallForm(
    const ObfuscationOptions& own, const ObfuscationOptions& his, bool isHashKnown)
{
	if (own.isSupported && his.isSupported && isHashKnown) {
		return own.isRequested || his.isRequested ? CallForm::Hidden : CallForm::Plain;
	}
	return own.isRequired || his.isRequired ? CallForm::Impossible : CallForm::Plain;
}
