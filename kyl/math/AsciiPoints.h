// Points in text files: which columns a file has, and numbers from any text.
#pragma once

namespace kyl::IO {
class FileContainer;
}

namespace kyl::General {

class KylString;

namespace Util1 {

// Guesses the columns of a point file from its first 1000 lines of numbers. 0, or 1 when the file can't be read or its
// columns aren't recognised; "format" then stays as it was.
//
// The format is the character between the columns, then "O" if the lines begin with a name, then a letter for each
// column of numbers: XYZ coordinates, I intensity, UVW a direction, RGB a colour from 0 to 255, rgb one of another
// range, ? unknown. A field "_" stands for a missing number.
int DetectAsciiFormat(const KylString& fileName, KylString& format);

}  // namespace Util1

// The next three numbers of a text, whatever stands between them. 1, or 0 when the text ends before the third.
// Letters E are taken for numbers too, with the value 0. buffer holds the current line, of which the first "position"
// characters are done: both begin empty and belong to this function until the last call.
int ReadRawPoint(char* buffer, unsigned bufferSize, unsigned* position, IO::FileContainer& file, double values[3]);

}  // namespace kyl::General
