// Formats numbers for people, and reads numbers from texts.
//
// Digits and points are always those of the C locale, whatever the surrounding program has set.
#pragma once

#include <cstdint>

class CZString;

// Digits in groups of three: "1,234,567".
void ZFormatGroupedUInt64(uint64_t value, CZString* text);
void ZFormatGroupedInt64(int64_t value, CZString* text);

// Writes at most that many decimals, truncated and without trailing zeros: 1234.5 becomes "1,234.5". Returns
// false, without a text, for values that would show as 0, and for 2^53 or more.
bool ZFormatFixed(double value, int decimals, CZString* text);

// " 5.00 secs ", " 1 min 5.0 secs ", " 2 min 5 secs ".
void ZFormatDuration(unsigned milliseconds, CZString* text);

// Read up to count numbers from the start of a text, with optional white space before each, and return how
// many were found. The rest of the text is ignored.
int ZScanFloats(const char* text, float* values, int count);
int ZScanLongs(const char* text, int* values, int count);
bool ZScanULong(const char* text, unsigned* value);
