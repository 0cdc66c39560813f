// The lines, numbers and strings of IGES files. STEP files take their numbers from here too.
#pragma once

#include <string>
#include <string_view>

#include "kyl/platform/File.h"

namespace kyl::IO::Cloud {

inline constexpr int NoIgesPointer = -1;

// A line of 80 columns: the text, the pointer ending in column 72, the section's letter, and the number of the line,
// which is counted up first. Returns how many characters of the text didn't fit.
int WriteIgesLine(std::string_view text, FileContainer& file, int pointer, char section, int& lineCount);

// Appends a number with a decimal point: in 15 characters from 1e-6 to 1e12, beyond these with seven or eight decimals.
// Throws E_FileError for one that isn't finite, as neither format can hold it.
void FormatIgesReal(double value, std::string& text);

// Appends a string with its length in bytes before it, "5HPoint", and then the delimiter unless that is 0.
void FormatHollerith(std::string_view string, std::string& text, char delimiter = 0);

}  // namespace kyl::IO::Cloud
