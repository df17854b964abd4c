#pragma once

namespace platform {

/// The small letter of a character, the same on every machine and in every locale.
[[nodiscard]] wchar_t ToLower(wchar_t character);
/// The capital letter, likewise.
[[nodiscard]] wchar_t ToUpper(wchar_t character);

} // namespace platform
