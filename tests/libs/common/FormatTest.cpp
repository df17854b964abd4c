/*
 * Checks the filling of format texts by CFormat and the error texts that go with it. Arguments are
 * passed one after another with the % operator, and the type of the argument matters as much as
 * the field. A field that can't be filled stays in the text and raises an assertion, which the
 * tests fetch with TakeLastAssertion. "%m" and strerror_r work with errno, so it is set right
 * before each use.
 */
#include <cerrno>
#include <vector>

#include <gtest/gtest.h>

#include "libs/common/ErrorText.h"
#include "libs/common/Format.h"
#include "support/Asserts.h"
#include "support/Mutate.h"

namespace {

const void* Pointer(uintptr_t address)
{
	// The address is only printed, and nothing is ever read from it.
	return reinterpret_cast<const void*>(address);
}

struct Case {
	wxString text;
	std::string expected;
};

} // namespace

TEST(Format, EveryArgumentIsRenderedAsItsFieldAsks)
{
	const int32_t minusOne = -1;
	const uint64_t large = 4294967295U;
	// The formats are filled while this list is built, so the check after the loop covers all of
	// them. Missing arguments leave their fields as they are, and surplus ones are ignored. Signs
	// follow the argument: -1 stays -1 even for "%u". Width and precision count characters, not
	// bytes: "%.2s" makes "пр" of "привет". UINT64_MAX ends in 6 with "%.0f" because a double can
	// only hold the nearest value, 2^64.
	for (const Case& c : std::vector<Case>{
	         {CFormat(""), ""},
	         {CFormat("100%%"), "100%"},
	         {CFormat("%%%d") % 5, "%5"},
	         {CFormat("%d of %d") % 3, "3 of %d"},
	         {CFormat("%d") % 1 % 2, "1"},
	         {CFormat("%2$s-%1$s") % "a" % "b", "b-a"},
	         {CFormat("%1$s %1$s") % "x", "x x"},
	         {CFormat("%2$s %s") % "a" % "b", "b b"},
	         {CFormat("%s %s %s") % 5 % 1.5 % 'A', "5 1.5 A"},
	         {CFormat("%d %u %x") % large % minusOne % minusOne, "4294967295 -1 ffffffffffffffff"},
	         {CFormat("%05d %+d %-4d|%4X") % 42 % 42 % 42 % 42, "00042 +42 42  |  2A"},
	         {CFormat("%5s|%-5s|%05s") % "ab" % "ab" % "ab", "   ab|ab   |   ab"},
	         {CFormat("%.1s|%.0s|%.s") % "ab" % "ab" % "ab", "a||"},
	         {CFormat("%.2s|%4s") % "привет" % "ж", "пр|   ж"},
	         {CFormat("%c%c%c") % 65 % U'\U0001F600' % -1, "A\U0001F600\uFFFD"},
	         {CFormat("%d") % 'A', "65"},
	         {CFormat("%f %.3lf %.2llf") % 3 % 2.0 % 1.25, "3.000000 2.000 1.25"},
	         {CFormat("%.0f") % UINT64_MAX, "18446744073709551616"},
	         {CFormat("%lld %hhu %Lf %zu %qd") % 1 % 2 % 3.0 % 4 % 5, "1 2 3.000000 4 5"},
	         {CFormat("%p %10p %s") % Pointer(0xABC) % Pointer(0) % Pointer(0x123456789AB),
	             "0x00000abc 0x00000000 0x123456789ab"},
	         {CFormat("%100d") % 7, std::string(99, ' ') + "7"},
	     }) {
		EXPECT_EQ(c.text.utf8_string(), c.expected);
	}
	EXPECT_EQ(TakeLastAssertion(), "");
}

TEST(Format, AFieldThatCannotBeFilledStaysAndIsReported)
{
	// The text is already filled when this is called, so its assertion is there to be taken. Only
	// the end is compared, which names the reason and the field.
	const auto expect = [](const wxString& text, const char* expected, const char* report) {
		EXPECT_EQ(text.utf8_string(), expected);
		EXPECT_TRUE(TakeLastAssertion().ends_with(report)) << expected;
	};
	expect(CFormat("%d") % 1.5, "%d", "Floating-point value passed for non-floating-point format field: %d");
	expect(CFormat("%d") % "x", "%d", "String value passed for non-string format field: %d");
	expect(CFormat("%p") % 5, "%p", "Integer value passed for non-integer format field: %p");
	expect(CFormat("%p") % 'c', "%p", "Character value passed to non-character format field: %p");
	expect(CFormat("%x") % Pointer(0), "%x", "Pointer value passed for non-pointer format field: %x");
	expect(CFormat("%S") % "x", "%S", "Not supported conversion type in format field: %S");
	expect(CFormat("%d %") % 50, "50 %", "Incomplete format specifier: %");
	// The second percent sign breaks off the first field and begins a new one: "%5" stays, and
	// "%d" becomes 1.
	expect(CFormat("%5%d") % 1, "%51", "Invalid format specifier: %5%");
	for (const char* field : {"%-05d", "%+-d", "%5-d", "%*d", "%lhd", "%1.2.3f"}) {
		// A field with a wrong form takes no argument, so the 7 goes to the "%d" behind it: "%-05d
		// %d" becomes "%-05d 7".
		expect(CFormat(wxString(field) + " %d") % 7, (field + std::string(" 7")).c_str(), field);
	}
}

TEST(Format, NoFormatTextMakesItFail)
{
	ForEachMutation({BytesOf("%2$s has %05.3f of %d%% %llx %c %p"), BytesOf("%99999999d%'Iu%m%-5s%+i")},
	    [](std::span<const uint8_t> input) {
		    const wxString format = wxString::From8BitData(TextOf(input).data(), input.size());
		    // One of the texts asks for a width of 99999999. The bound on the length shows that
		    // such widths aren't obeyed.
		    EXPECT_LE((CFormat(format) % 5 % "text" % 1.5 % 'c' % Pointer(1)).GetString().length(), 100'000);
	    });
	EXPECT_NE(TakeLastAssertion(), "");
}

TEST(Format, TheErrorFieldTakesNoArgument)
{
	errno = ENOENT;
	// "%m" is filled from errno, which leaves "x" for the "%s".
	EXPECT_EQ((CFormat("%m: %s") % "x").GetString(), "No such file or directory: x");
	errno = 12345;
	EXPECT_EQ(CFormat("%m").GetString(), "Unknown error 12345");
}

TEST(ErrorText, ACopyIsCutToItsBuffer)
{
	char buffer[16] = "untouched";
	const auto copy = [&](int error, std::size_t length) {
		errno = 0;
		// The pair takes errno by reference and reads it in its constructor, so it gets the value
		// after the call, in whatever order the arguments are evaluated.
		return std::pair(text::strerror_r(error, buffer, length), errno);
	};
	// Without any room not even the final zero may be written. An unknown error leaves the buffer
	// alone too, as the comparison below shows.
	EXPECT_EQ(copy(EPERM, 0), std::pair(-1, ERANGE));
	EXPECT_EQ(copy(12345, sizeof buffer), std::pair(-1, EINVAL));
	EXPECT_STREQ(buffer, "untouched");
	// Seven bytes hold the six letters of "Cannot" and the final zero. The text is cut, but still
	// ends properly.
	EXPECT_EQ(copy(ENOMEM, 7), std::pair(-1, ERANGE));
	EXPECT_STREQ(buffer, "Cannot");
	EXPECT_EQ(copy(EIO, sizeof buffer), std::pair(-1, ERANGE));
	// A single byte has room for the final zero only, so the text becomes empty.
	EXPECT_EQ(copy(EDOM, 1), std::pair(-1, ERANGE));
	EXPECT_STREQ(buffer, "");
	EXPECT_EQ(copy(EPIPE, sizeof buffer), std::pair(0, 0));
	EXPECT_STREQ(buffer, "Broken pipe");
}
