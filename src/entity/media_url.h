// Which addresses the engine accepts for the media that a scene or a page names.
#pragma once

enum EZMediaKind : int {
    kZMediaSceneStream = 1,
    kZMediaImage = 3,
    kZMediaMovie = 4,
    kZMediaSound = 5,
};

// True for a path, or a file, http or https address, of printable ASCII whose extension is one of the
// kind's.
bool ZIsValidMediaUrl(const char* text, int kind);
