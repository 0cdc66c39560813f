#include <cstdio>

#include "kyl/platform/Text.h"

using kyl::General::KylString;

int main() {
    const KylString line = KylString::Format("%s: %d points", L"Façade", 1200);
    std::puts(line.c_str());
    return line == KylString("Façade: 1200 points") ? 0 : 1;
}
