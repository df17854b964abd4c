#pragma once

/// From now on the I2P library writes to the program's log, each of its units under a category of its own.
/// Warnings are written when the category is on, errors always.
void InstallI2PLoggers();
