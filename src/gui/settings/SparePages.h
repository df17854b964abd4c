#pragma once

class wxWindow;

// Windows that nothing opens: their subjects have no settings and no work of their own yet.

/// All connections go through I2P, which needs no proxy.
void PreferencesProxyTab(wxWindow* page);
/// Unfinished downloads of other programs.
void partfileImportDlg(wxWindow* dialog);
/// What happens may also be told by sounds and mails.
void PreferencesNotifyTab(wxWindow* page);
