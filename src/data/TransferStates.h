#pragma once

#include <cstdint>

// How files and peers stand with the daemon. Stored in files, or shown by remote controls, by these numbers.

/// How a download stands.
enum class PartFileStatus : uint8_t {
	Ready = 0, ///< others can have what is there
	Empty = 1, ///< nothing is proved yet
	WaitingForHash = 2,
	Hashing = 3,
	Error = 4,
	Insufficient = 5, ///< paused until there is room on the disk
	Unset = 6,
	Paused = 7,
	Completing = 8,
	Complete = 9,
	Allocating = 10,
};

/// What we want of, or get from, a source.
enum DownloadState : uint8_t {
	DS_DOWNLOADING = 0,
	DS_ONQUEUE = 1,
	DS_ASKING = 2,
	DS_CONNECTING = 3,
	DS_REQHASHSET = 6,
	DS_NONEEDEDPARTS = 7,
	DS_TOOMANYCONNS = 8,
	DS_TOOMANYCONNSKAD = 9,
	DS_LOWTOLOWDEST = 10,
	DS_BANNED = 11,
	DS_ERROR = 12,
	DS_NONE = 13,
	DS_REMOTEQUEUEFULL = 14,
};

/// What a peer gets from us.
enum UploadState : uint8_t {
	US_UPLOADING = 0,     ///< he has a slot
	US_ONUPLOADQUEUE = 1, ///< he waits for one
	US_CONNECTING = 3,    ///< he has one, but no connection yet
	US_BANNED = 6,
	US_NONE = 8,
};

/// How far a peer has proven that it owns its user hash.
enum class IdentState : uint8_t { NotAvailable, Needed, Identified, Failed, BadGuy };

/// Whether the protocol is hidden on the connection to a peer.
enum class Obfuscation : uint8_t { Active = 1, Possible = 2, NotOfPeer = 3, NotOfOurs = 4 };

/// How the user stands to a file that a search has found.
enum class FoundFileState : uint8_t {
	New = 0,
	Known = 1, ///< shared, or downloaded before
	Downloading = 2,
	Canceled = 3,
	DownloadingCanceled = 4, ///< canceled once, and downloading again
};
