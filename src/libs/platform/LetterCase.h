#pragma once

namespace platform {

/// The small letter of a character, the same on every machine and in every locale.
[[nodiscard]] wchar_t ToLower(wchar_t character);

} // namespace platform
