#pragma once

class CPartFile;
class wxDC;
class wxRect;

/// Draws what of a download is there, what has been asked for, and how many sources have the rest.
void DrawDownloadBar(wxDC& dc, const wxRect& room, const CPartFile& file);
