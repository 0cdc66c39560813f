#include "kyl/data/surface/repair/HeldElements_internal.h"

#include <mutex>
#include <set>

namespace kyl::Data::Surface::Details {
namespace {

std::mutex s_Lock;
std::multiset<const GPolyhedron*> s_Held;

}  // namespace

HeldElements::HeldElements(const GPolyhedron& mesh) : m_Mesh(mesh) {
    const std::lock_guard lock(s_Lock);
    s_Held.insert(&mesh);
}

HeldElements::~HeldElements() {
    const std::lock_guard lock(s_Lock);
    s_Held.erase(s_Held.find(&m_Mesh));
}

bool HeldElements::AreIn(const GPolyhedron& mesh) {
    const std::lock_guard lock(s_Lock);
    return s_Held.contains(&mesh);
}

}  // namespace kyl::Data::Surface::Details
