#pragma once

class wxFrame;

/// Shows the window above all others, wherever it was, and its dialogs above it.
void BringToFront(wxFrame& window);
