#pragma once

#include <wx/string.h>

class CECPacket;
class CKnownFilesRem;

/// What a command to the daemon does, in the words of the menu that it comes from, and with which file. For
/// the user who has to know that it may not have been done.
[[nodiscard]] wxString DescribeCommand(const CECPacket& command, const CKnownFilesRem& files);
