/*
 * Keeps the addresses of the living toggles in one list, which the constructor joins, the
 * destructor leaves and Find searches, under one mutex. Find gives up the lock before its caller
 * uses the pointer, so the toggle must outlive that use.
 */
#include "kyl/platform/FeatureToggle.h"

#include <algorithm>
#include <mutex>
#include <vector>

namespace kyl::Debug {
namespace {

struct Registry {
    std::mutex mutex;
    std::vector<FeatureToggle*> toggles;
};
Registry& TheRegistry() {
    static auto& registry = *new Registry;  // outlives the toggles of all sources
    return registry;
}

}  // namespace

FeatureToggle::FeatureToggle(std::string name, int) : m_Name(std::move(name)) {
    auto& [mutex, toggles] = TheRegistry();
    std::lock_guard lock(mutex);
    toggles.push_back(this);
}

FeatureToggle::~FeatureToggle() {
    auto& [mutex, toggles] = TheRegistry();
    std::lock_guard lock(mutex);
    std::erase(toggles, this);
}

FeatureToggle* FeatureToggle::Find(std::string_view name) {
    auto& [mutex, toggles] = TheRegistry();
    std::lock_guard lock(mutex);
    // Of two toggles with the same name, the one constructed first is found.
    const auto found = std::find_if(toggles.begin(), toggles.end(), [&](auto* t) { return t->m_Name == name; });
    return found == toggles.end() ? nullptr : *found;
}

}  // namespace kyl::Debug
