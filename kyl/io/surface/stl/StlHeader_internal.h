// What stands in the first 80 bytes of the binary STL files that the library writes.
#pragma once

#include <string>

namespace kyl::IO {

// The web address of the maker, as the files name it. An application sets its own at its start.
std::string& StlMaker();

// Who wrote the file, and the version of the library. A text that is too long is cut before the version.
std::string MakeStlHeader(const std::string& maker);

}  // namespace kyl::IO
