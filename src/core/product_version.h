// The version that the viewer tells the page and shows in its statistics.
#pragma once

constexpr const char* kZProductVersion = "6.1.0.32";
constexpr const char* kZBuildDate = "Apr 15 2015";
