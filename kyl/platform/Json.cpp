#include "kyl/platform/Json.h"

#include <json/json.h>

#include <filesystem>
#include <fstream>

#include "kyl/platform/File.h"

namespace kyl::IO {

// JsonCpp throws on a document that is nested too deeply, and leaves what it had read on one that is damaged.
Json::Value JSON::LoadFromFile(const FilePath& path) {
    try {
        const std::filesystem::path file = GetFileSystemPath(path);
        if (!std::filesystem::is_regular_file(file)) return {};  // a device may never end
        std::ifstream stream(file, std::ios::binary);
        Json::Value document;
        if (stream && Json::parseFromStream(Json::CharReaderBuilder(), stream, &document, nullptr)) return document;
    } catch (const std::exception&) {
    }
    return {};
}

const Json::Value* JSON::Get(const Json::Value& document, std::string_view path) {
    const Json::Value* value = &document;
    while (value && !path.empty()) {
        path.remove_prefix(path.front() == '/');
        const std::string_view name = path.substr(0, path.find('/'));
        path.remove_prefix(name.size());
        value = value->isObject() ? value->find(name.data(), name.data() + name.size()) : nullptr;
    }
    return value;
}

}  // namespace kyl::IO
