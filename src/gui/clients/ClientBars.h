#pragma once

class CKnownFile;
class CPartFile;
class CUpDownClient;
class wxDC;
class wxRect;

/// Draws which parts of our download a source has, and which of them we lack.
/// @param file that he is asked for; null when it isn't known
void DrawSourcePartsBar(wxDC& dc, const wxRect& room, const CUpDownClient& source, const CPartFile* file);

/// Draws which parts of a shared file he has who gets it from us.
void DrawUploadPartsBar(wxDC& dc, const wxRect& room, const CUpDownClient& peer, const CKnownFile& file);
