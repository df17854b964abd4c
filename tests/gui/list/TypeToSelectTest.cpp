/*
 * Types letters into a short list of names and checks where the selection lands. Typist carries
 * the time and the current position from one letter to the next, so the result depends on earlier
 * calls.
 */
#include "gui/list/TypeToSelect.h"

#include <gtest/gtest.h>

using namespace std::chrono_literals;

namespace {

/// Types into a list of names, a letter each 100 ms.
class Typist {
public:
	std::string Type(const std::string& text)
	{
		for (const char letter : text) {
			m_now += 100ms;
			const auto found = m_typed.Type(letter, m_now, m_current, m_names.size(),
			    [this](std::size_t position) { return m_names[position]; });
			// Without a match the current name stays.
			m_current = found.value_or(m_current);
		}
		return m_names[m_current].utf8_string();
	}
	void Pause() { m_now += 1500ms; }

private:
	std::vector<wxString> m_names{"Banana", "apple", "Apricot", "avocado", "Cherry"};
	CTypeToSelect m_typed;
	std::chrono::milliseconds m_now{};
	std::size_t m_current = 0;
};

} // namespace

TEST(TypeToSelect, MoreLettersSayItBetter)
{
	Typist typist;
	EXPECT_EQ(typist.Type("a"), "apple");
	EXPECT_EQ(typist.Type("p"), "apple");
	EXPECT_EQ(typist.Type("R"), "Apricot");
	// The x is dropped, so the i continues "apr".
	EXPECT_EQ(typist.Type("xi"), "Apricot") << "a letter that fits nowhere doesn't count";
}

TEST(TypeToSelect, TheSameLetterMovesOnAndGoesAround)
{
	Typist typist;
	// No name begins with "aa", so the second letter moves on from apple to the next match.
	EXPECT_EQ(typist.Type("aa"), "Apricot");
	EXPECT_EQ(typist.Type("a"), "avocado");
	EXPECT_EQ(typist.Type("a"), "apple");
}

TEST(TypeToSelect, APauseBeginsANewText)
{
	Typist typist;
	typist.Type("ap");
	typist.Pause();
	EXPECT_EQ(typist.Type("c"), "Cherry");
}
