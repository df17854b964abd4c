#pragma once

#include <cstdint>

class CMirror;
class wxWindow;

/// Opens a download in the user's player. Whatever is in the way, also what the player does, he reads in a
/// message.
void StartPlayer(wxWindow& parent, const CMirror& mirror, uint64_t download);
