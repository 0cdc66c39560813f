// Named switches of the library's behaviour.
#pragma once

#include <atomic>
#include <string>
#include <string_view>

namespace kyl::Debug {

// Off at the start. Objects live as long as the program: other code finds them by their name.
class FeatureToggle {
public:
    explicit FeatureToggle(std::string name, int type = 0);
    ~FeatureToggle();
    FeatureToggle(const FeatureToggle&) = delete;
    FeatureToggle& operator=(const FeatureToggle&) = delete;

    bool IsFeatureEnabled() const { return m_IsEnabled; }
    void SetFeatureEnabled(bool on) { m_IsEnabled = on; }

    static FeatureToggle* Find(std::string_view name);  // null when there is none

private:
    const std::string m_Name;
    std::atomic<bool> m_IsEnabled{false};
};

}  // namespace kyl::Debug
