#pragma once

/// From now on the test, and what it starts, is alone on a machine without a way out: all ports are free.
/// Make it first, before there are threads.
class OwnNetwork {
public:
	OwnNetwork();

	/// The machine has this address, too, beside 127.0.0.1.
	static constexpr const char* ADDRESS = "10.77.0.1";
	/// Another one takes its place, as when a laptop is carried away.
	static void SetAddress(const char* address);

	/// False before the first one, and where this user may have none.
	[[nodiscard]] static bool IsHere();
};
