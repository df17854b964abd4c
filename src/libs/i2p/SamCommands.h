#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include <wx/string.h>

/// The lines that a client of the router's SAM bridge sends, as the bytes that leave. Whatever could end a
/// line or is no ASCII character becomes "_": no value starts a command of its own.
namespace sam_command {

enum class Style { Stream, Datagram };

[[nodiscard]] std::string Hello();
[[nodiscard]] std::string GenerateDestination();
/// The options are text of RenderOptions.
[[nodiscard]] std::string CreateSession(
    Style style, const wxString& privateKey, const wxString& id, const wxString& options);
[[nodiscard]] std::string ConnectStream(const wxString& id, std::string_view destination);
[[nodiscard]] std::string AcceptStream(const wxString& id);
[[nodiscard]] std::string ForwardStream(const wxString& id, uint16_t port);
/// Nothing for a name with characters that stand in no I2P name or destination.
[[nodiscard]] std::optional<std::string> LookUpName(const wxString& name);
/// The payload stands behind the line.
[[nodiscard]] std::string SendDatagram(std::string_view destination, std::span<const uint8_t> payload);
/// The same for the bridge's port for datagrams, which knows the sender by his session.
[[nodiscard]] std::string PortDatagram(
    const wxString& id, std::string_view destination, std::span<const uint8_t> payload);

/// Each entry as a blank, the key, "=" and the value, which is quoted when there is a blank in it.
[[nodiscard]] wxString RenderOptions(const std::map<wxString, wxString>& options);

/// The id of a session with this private key, and of its streams. Any user of the machine may talk to the
/// router, and whoever names the id speaks and hears for us: only those who have the key can know it.
[[nodiscard]] wxString MakeSessionId(const wxString& privateKey);

} // namespace sam_command
