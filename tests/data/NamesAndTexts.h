#pragma once

#include <vector>

#include <wx/string.h>

/// What people type, or paste, to find a file.
struct NameAndText {
	const char* name;
	const char* text;
	bool isFound = true;      ///< by a server, and by the window's filter
	bool isFoundInKad = true; ///< where words are whole and have three letters
};

inline const std::vector<NameAndText> NAMES_AND_TEXTS{
    {"Blade Runner (1982).mkv", "blade runner"},
    {"Blade Runner (1982).mkv", "Blade Runner (1982)"},
    {"Blade Runner (1982).mkv", "runner\n1982\t"},
    {"Blade Runner (1982).mkv", "blad", true, false},
    {"Blade Runner (1982).mkv", "blade runner 2049", false, false},
    {"L'été indien.mp3", "été"},
    {"L'été indien.mp3", "L’Été"},
    {"L’été indien.mp3", "l'été"},
    {"Cafe\u0301 Noir.ogg", "café"}, // as a Mac writes it
    {"Café Noir.ogg", "cafe\u0301 noir"},
    {"Café Noir.ogg", "cafe", false, false},
    {"rock&roll.mp3", "rock"},
    {"rock&roll.mp3", "Roll"},
    {"rock&roll.mp3", "rock&roll"},
    {"İstanbul'da.flac", "istanbul"},
    {"İstanbul'da.flac", "İstanbul"},
    {"Dvořák – Rusalka.flac", "dvořák - rusalka"},
    {"Dvořák\u00A0–\u00A0Rusalka.flac", "rusalka"},
    {"«Война и мир».epub", "война и мир"},
    {"“Heroes”.mp3", "\"heroes\""},
    {"Heroes.mp3", "“heroes”"},
    {"中文 歌.mp3", "歌"},
    {"a b c d e f g h i j k l long.txt", "a b c d e f g h i j k l long"},
};
