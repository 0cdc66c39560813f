// Counts, for assertions, how many scopes of one kind are open on each mesh.
#pragma once

#include <map>
#include <mutex>

#include "kyl/Fwd.h"

namespace kyl::Data::Surface {

#ifdef NDEBUG
constexpr bool IsCheckingBuild = false;
#else
constexpr bool IsCheckingBuild = true;
#endif

template <class Scope>
class OpenScopes {
public:
    // Whether it is the only one. Other builds don't count, and say yes.
    static bool Enter(const GPolyhedron& mesh) {
        if (!IsCheckingBuild) return true;
        const std::lock_guard lock(s_Lock);
        return ++s_Counts[&mesh] == 1;
    }
    static void Leave(const GPolyhedron& mesh) {
        if (!IsCheckingBuild) return;
        const std::lock_guard lock(s_Lock);
        if (--s_Counts[&mesh] == 0) s_Counts.erase(&mesh);
    }

private:
    static inline std::mutex s_Lock;
    static inline std::map<const GPolyhedron*, int> s_Counts;
};

}  // namespace kyl::Data::Surface
