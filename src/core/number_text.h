// Numbers as people read them, and numbers out of texts.
//
// Digits and points are those of the C locale, whatever the program around the engine has set.
#pragma once

#include <cstdint>

class CZString;

// Digits in groups of three: "1,234,567".
void ZFormatGroupedUInt64(uint64_t value, CZString* text);
void ZFormatGroupedInt64(int64_t value, CZString* text);

// At most so many decimals, cut off and without trailing zeros: 1234.5 is "1,234.5". Writes nothing and
// answers false for a value that would show as 0, and for one of 2^53 or more.
bool ZFormatFixed(double value, int decimals, CZString* text);

// " 5.00 secs ", " 1 min 5.0 secs ", " 2 min 5 secs ".
void ZFormatDuration(unsigned milliseconds, CZString* text);

// Read up to count numbers from the start of a text, white space before each allowed, and answer how
// many were there. Text behind the last number is left alone.
int ZScanFloats(const char* text, float* values, int count);
int ZScanLongs(const char* text, int* values, int count);
bool ZScanULong(const char* text, unsigned* value);
