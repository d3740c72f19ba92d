// The version reported to the page and shown in the viewer's statistics.
#pragma once

constexpr const char* kZProductVersion = "6.1.0.32";
constexpr const char* kZBuildDate = "Apr 15 2015";
