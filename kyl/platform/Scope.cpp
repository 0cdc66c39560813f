/*
 * Assignment runs the target's own actions first and then swaps, which leaves the source empty, so
 * no action runs twice.
 */
#include "kyl/platform/Scope.h"

#include "kyl/platform/Exception.h"

namespace kyl {

ScopeBase& ScopeBase::operator=(ScopeBase&& other) noexcept {
    if (this != &other) {
        Run();
        m_Actions.swap(other.m_Actions);
    }
    return *this;
}

void ScopeBase::Run() noexcept {
    while (!m_Actions.empty()) {
        // Taken off the list before the call, so an action may itself add another.
        const std::function<void()> action = std::move(m_Actions.back());
        m_Actions.pop_back();
        try {
            action();
        } catch (...) {
            HandleException();
        }
    }
}

}  // namespace kyl
