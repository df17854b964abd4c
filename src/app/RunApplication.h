#pragma once

class wxAppConsole;

/// Runs a program's application object from the toolkit's start to its end, and gives the exit code. As the
/// toolkit does it, but a start that has nothing more to do can end well.
/// @param app the toolkit deletes it
/// @param startResult the exit code when the application's OnInit gives false: it is read then
[[nodiscard]] int RunApplication(wxAppConsole* app, char** argv, const int& startResult);
