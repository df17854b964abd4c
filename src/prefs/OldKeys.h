#pragma once

class wxConfigBase;

/// Moves what older versions wrote under other keys to where it is read today, and saves that.
void ConvertOldKeys(wxConfigBase& config);
