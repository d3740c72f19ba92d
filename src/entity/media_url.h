// The addresses that the engine accepts for media of a scene or a page.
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
