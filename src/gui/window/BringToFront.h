#pragma once

class wxDialog;
class wxFrame;

/// Shows the window above all others, wherever it was, and its dialogs above it.
void BringToFront(wxFrame& window);

/// Has a dialog that is about to open stay above the one that is open already. That one waits for it: raised
/// by a click, it would hide it, and nothing would react any more.
void StayAboveOthers(wxDialog& dialog);
