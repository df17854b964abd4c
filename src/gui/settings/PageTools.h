#pragma once

#include <functional>

#include <wx/string.h>
#include <wx/windowid.h>

#include "gui/layout/Piece.h"

class wxWindow;

// What several pages of the preferences need.

/// The button asks for a program, whose path replaces the text of the field.
void BrowseForProgram(wxWindow* page, wxWindowID button, wxWindowID field, const wxString& title);
/// The button asks for a folder.
/// @param files that are to go there
void BrowseForFolder(wxWindow* page, wxWindowID button, wxWindowID field, const wxString& files);

/// A control that the page has always had, though nothing follows from it.
layout::CPiece WithoutEffect(layout::CPiece control);

/// A control that shows what no remote control can change.
layout::CPiece OnlyInFile(layout::CPiece control);

/// Of a check box that shows no setting.
void SetTicked(wxWindow* page, wxWindowID checkBox);

/// The label always tells where the slider stands.
void LetLabelFollow(
    wxWindow* page, wxWindowID label, wxWindowID slider, std::function<wxString(int)> describe);
