// The version that the viewer tells the page.
#pragma once

constexpr const char* kZProductVersion = "6.1.0.32";
