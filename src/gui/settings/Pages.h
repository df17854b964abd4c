#pragma once

class CMirror;
class wxWindow;

// The pages of the preferences. Each fills its window.
void PreferencesGeneralTab(wxWindow* page, CMirror& mirror);
void PreferencesI2PTab(wxWindow* page, CMirror& mirror);
void PreferencesConnectionTab(wxWindow* page, CMirror& mirror);
void PreferencesDirectoriesTab(wxWindow* page, CMirror& mirror);
void PreferencesServerTab(wxWindow* page, CMirror& mirror);
void PreferencesFilesTab(wxWindow* page, CMirror& mirror);
void PreferencesSourcesDroppingTab(wxWindow* page, CMirror& mirror);
void PreferencesSecurityTab(wxWindow* page, CMirror& mirror);
void PreferencesGuiTweaksTab(wxWindow* page, CMirror& mirror);
void PreferencesStatisticsTab(wxWindow* page, CMirror& mirror);
void PreferencesFilteringTab(wxWindow* page, CMirror& mirror);
void PreferencesRemoteControlsTab(wxWindow* page, CMirror& mirror);
void PreferencesOnlineSigTab(wxWindow* page, CMirror& mirror);
void PreferencesCoreTweaksTab(wxWindow* page, CMirror& mirror);
void PreferencesEventsTab(wxWindow* page, CMirror& mirror);
void PreferencesDebug(wxWindow* page, CMirror& mirror);
