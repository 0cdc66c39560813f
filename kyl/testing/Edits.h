// For tests that edit a mesh or a tetrahedrization thousands of times.
#pragma once

namespace kyl::Testing {

// Whether to ask for the invariants after an edit: in checking builds always, else after one of so many.
inline bool IsTimeToCheck([[maybe_unused]] int edit, [[maybe_unused]] int period) {
#ifdef NDEBUG
    return edit % period == 0;
#else
    return true;
#endif
}

}  // namespace kyl::Testing
