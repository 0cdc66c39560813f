// Objects that undo something at the end of their scope.
#pragma once

#include <cfenv>
#include <functional>
#include <utility>
#include <vector>

namespace kyl {

// Runs its actions when destroyed, the last one added first. An exception in one of them goes to HandleException.
//
//     ScopeBase removePartialFile([&] { IO::RemoveFile(path); });
//     ...                          // write it
//     removePartialFile.Drop();    // complete: keep it
class ScopeBase {
public:
    ScopeBase() = default;
    explicit ScopeBase(std::function<void()> action) { Add(std::move(action)); }
    ScopeBase(ScopeBase&& other) noexcept : m_Actions(std::exchange(other.m_Actions, {})) {}
    ScopeBase& operator=(ScopeBase&& other) noexcept;  // runs the actions that it held
    ~ScopeBase() { Run(); }

    void Add(std::function<void()> action) { m_Actions.push_back(std::move(action)); }
    void Drop() { m_Actions.clear(); }  // nothing will run

private:
    void Run() noexcept;

    std::vector<std::function<void()>> m_Actions;
};

// Gives a setting another value for a scope. With "apply" false nothing is set, nor restored.
template <class T>
class ScopeRestoreValue : public ScopeBase {
public:
    ScopeRestoreValue(const std::function<T()>& getter, const std::function<void(const T&)>& setter, const T& value,
                      bool apply = true) {
        T old = getter();
        if (!apply) return;
        Add([old = std::move(old), setter] { setter(old); });
        setter(value);
    }
};

// Floating-point exceptions are off in its scope, for hosts that switch them on.
class ScopeFPEDisabler {
public:
    ScopeFPEDisabler() { std::feholdexcept(&m_Before); }
    ~ScopeFPEDisabler() { std::fesetenv(&m_Before); }
    ScopeFPEDisabler(const ScopeFPEDisabler&) = delete;
    ScopeFPEDisabler& operator=(const ScopeFPEDisabler&) = delete;

private:
    std::fenv_t m_Before;
};

}  // namespace kyl
