// The lines of ASCII clouds: what stripe headers say, what is a number, and which columns a file has.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"

namespace kyl::IO::Cloud {

// "name##id##patch##u##v##w##x##y##z", which may end after any field.
struct StripeHeader {
    std::string Name;
    int PatchId = 0;
    Math::Algebra::GVector3 Direction;
    Math::Algebra::GPointDouble Position;  // of the scanner
    int FieldCount = 0;

    void Read(std::string_view line);  // what the line doesn't say stays
    bool HasDirection() const { return FieldCount >= 5; }
};

// False unless the line begins with a letter and has a "#". What it doesn't say is 0.
bool ParseStripeHeaderLine(StripeHeader& header, std::string_view line);

// The number in a field, which may have a decimal comma, a label before it and a unit behind it: "x=1,5m".
std::optional<double> ParseNumberField(std::string_view field);

// What the first lines of a file tell of the others.
struct AsciiLayout {
    std::string Format;  // empty when it isn't known
    bool HasHeaders = false;
    bool HasDirections = false;  // in the headers
    std::string Titles{};        // a line of its own, whose digits and underscores are no numbers

    // Throws E_ImpossibleToOpenFile, and E_Escape: while all points are black, it reads on.
    static AsciiLayout Detect(const FilePath& path, Thermometer* onlyForStop = nullptr);
    bool IsHeader(std::string_view line) const;
    bool IsComment(std::string_view line) const;
};

}  // namespace kyl::IO::Cloud
