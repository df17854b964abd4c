#include "data/ObfuscationOptions.h"

#include <tuple>
#include <vector>

#include <gtest/gtest.h>

TEST(ObfuscationOptions, TravelInOneByte)
{
	// Bits above the lowest three are dropped, and a bit counts only if those below it are set: 5
	// lacks the 2, which leaves 1, and 6 lacks the 1, which leaves 0.
	for (const auto& [received, sent] :
	    std::vector<std::pair<uint8_t, uint8_t>>{{0, 0}, {1, 1}, {2, 0}, {3, 3}, {5, 1}, {6, 0}, {0x87, 7}}) {
		EXPECT_EQ(ObfuscationOptions::FromByte(received).ToByte(), sent) << int{received};
	}
}

TEST(ObfuscationOptions, OfBothSidesDecideHowAPeerIsCalled)
{
	using enum CallForm;
	// A 7 on one side rules out a plain call, so a 0 on the other side or an unknown hash makes
	// the call impossible.
	for (const auto& [own, his, isHashKnown, form] :
	    std::vector<std::tuple<uint8_t, uint8_t, bool, CallForm>>{
	        {1, 1, true, Plain},
	        {3, 1, true, Hidden},
	        {1, 3, true, Hidden},
	        {3, 3, false, Plain},
	        {0, 3, true, Plain},
	        {0, 7, true, Impossible},
	        {7, 0, true, Impossible},
	        {7, 7, false, Impossible},
	    }) {
		EXPECT_EQ(
		    ChooseCallForm(ObfuscationOptions::FromByte(own), ObfuscationOptions::FromByte(his), isHashKnown),
		    form)
		    << int{own} << " " << int{his};
	}
}
