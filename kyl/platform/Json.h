// JSON documents. Their values are JsonCpp's: who reads them includes <json/json.h>.
#pragma once

#include <string_view>

#include "kyl/Fwd.h"

namespace Json {
class Value;
}

namespace kyl::IO {

namespace JSON {

// Null (a null value) when the file cannot be read or parsed. Comments are allowed.
::Json::Value LoadFromFile(const FilePath& path);

// The value at a path such as "/SDK/Log", or null when a name on the way is absent. Lives as long as the document.
const ::Json::Value* Get(const ::Json::Value& document, std::string_view path);

}  // namespace JSON
}  // namespace kyl::IO
