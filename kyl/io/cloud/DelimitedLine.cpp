/*
 * Cuts a line into zero-terminated fields with two pointers over one buffer: one reads, the other
 * writes and never overtakes it.
 */
#include "kyl/io/cloud/DelimitedLine_internal.h"

namespace kyl::IO::Cloud {

int SplitDelimitedLine(char* line, char separator, Collection::TableSimpleOf<char>& fields) {
    fields.Clear();
    const char* from = line;
    char* to = line;  // falls behind by the quotes that are dropped
    const auto isAtEnd = [&] { return from[0] == 0 || (from[0] == '\n' && from[1] == 0); };
    bool isMalformed = false;
    for (bool isLast = false; !isLast; ++from) {
        fields.Add(to);
        if (*from == '"') {
            for (++from; !isAtEnd(); *to++ = *from++) {
                if (*from == '"' && *++from != '"') break;
            }
            isMalformed |= !isAtEnd() && *from != separator;
        }
        while (!isAtEnd() && *from != separator) *to++ = *from++;
        // Asked before the zero is written: while no quote has been dropped, the zero lands on the
        // separator at from, and each field would look like the last.
        isLast = isAtEnd();
        *to++ = 0;
    }
    return isMalformed ? 1 : 0;
}

}  // namespace kyl::IO::Cloud
