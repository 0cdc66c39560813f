// The fields of a line in a table whose fields may stand in quotes.
#pragma once

#include "kyl/platform/table/TableSimple.h"

namespace kyl::IO::Cloud {

// Splits the line in place: the fields point into it, each with its own end. Within double quotes the separator is a
// character like others, and two quotes stand for one. An empty line has one empty field. 0; 1 when a field goes on
// behind its closing quote.
int SplitDelimitedLine(char* line, char separator, Collection::TableSimpleOf<char>& fields);

}  // namespace kyl::IO::Cloud
