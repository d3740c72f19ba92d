// Message boxes.
//
// No box is shown on the screen: an installed function answers in place of the user. The program that hosts
// the viewer prints the text and chooses the first button; tests choose the answer that they need.
#pragma once

#include <functional>

#include "platform/types.h"

constexpr UINT MB_OK = 0x0;
constexpr UINT MB_YESNOCANCEL = 0x3;
constexpr UINT MB_YESNO = 0x4;
constexpr UINT MB_TYPEMASK = 0xF;
constexpr UINT MB_ICONERROR = 0x10;
constexpr UINT MB_ICONQUESTION = 0x20;
constexpr UINT MB_ICONINFORMATION = 0x40;
constexpr UINT MB_TASKMODAL = 0x2000;
constexpr UINT MB_TOPMOST = 0x40000;

constexpr int IDOK = 1;
constexpr int IDCANCEL = 2;
constexpr int IDYES = 6;
constexpr int IDNO = 7;

// Returns the pressed button. Without an installed function, the text is written to the error output, and the
// result is 0. Nothing is allocated before the function is called, so that this works when memory is short.
int MessageBoxA(HWND owner, const char* text, const char* caption, UINT type);

// Gets text, caption and type, and returns the button. It may pump messages.
using MessageBoxAnswer = std::function<int(const char* text, const char* caption, UINT type)>;

// Installs the function, or none, and returns the one that was there before.
MessageBoxAnswer SetMessageBoxAnswer(MessageBoxAnswer answer);
