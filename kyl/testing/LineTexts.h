// Polylines in the plane z = 0 as short texts, for tables of cases: "0 1 1,2 | 5 6" are two polylines, whose points are
// "x", or "x,y". One that ends where it starts is closed.
#pragma once

#include <sstream>
#include <string>
#include <vector>

#include "kyl/data/line/Multiline.h"

namespace kyl::Testing {

inline std::vector<Data::Line::Multiline> LinesFrom(const std::string& text) {
    std::vector<Data::Line::Multiline> lines(text.empty() ? 0 : 1);
    std::istringstream words(text);
    for (std::string word; words >> word;) {
        const std::size_t comma = word.find(',');
        if (word == "|")
            lines.emplace_back();
        else
            lines.back().InsertBack(
                {std::stod(word), comma == word.npos ? 0.0 : std::stod(word.substr(comma + 1)), 0.0}, -1.0);
    }
    return lines;
}

inline std::string TextOf(const std::vector<Data::Line::Multiline>& lines) {
    std::ostringstream text;
    for (const Data::Line::Multiline& line : lines) {
        if (&line != &lines.front()) text << " |";
        for (const Math::Algebra::GPointDouble& p : line) {
            text << (text.tellp() > 0 ? " " : "") << p.x;
            if (p.y != 0.0) text << "," << p.y;
        }
    }
    return text.str();
}

}  // namespace kyl::Testing
