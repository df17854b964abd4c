#pragma once

#include <wx/string.h>

class CKnownFile;
class CMirror;
class wxWindow;

/// Asks the user what a file is to be called, and has it renamed.
void AskForNewName(wxWindow* parent, CMirror& mirror, const CKnownFile& file);

/// Has a file renamed, and tells the user when it can't be called like that.
/// @return false when no file can
bool RenameFile(wxWindow* parent, CMirror& mirror, const CKnownFile& file, const wxString& name);
