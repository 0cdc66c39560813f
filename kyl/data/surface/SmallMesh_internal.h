// What the absolute accuracy is to a small mesh, see kyl/math/AccuracyWithin.h.
#pragma once

#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/math/AccuracyWithin.h"

namespace kyl::Data::Surface::Details {

inline double AccuracyWithin(const MeshCore& mesh) {
    GPointDouble low, high;
    mesh.GetBoundingBox(low, high);
    return Math::Utility::AccuracyWithin((high - low).MaxAbs(), low);
}
inline double EnlargementOf(const MeshCore& mesh) { return Math::Utility::EnlargementFor(AccuracyWithin(mesh)); }

// While it lives, the mesh is enlarged in place, for work that only knows the absolute accuracy.
class EnlargedScope {
public:
    EnlargedScope(Mesh& mesh, double enlargement) : m_Mesh(mesh), m_Enlargement(enlargement) {
        if (m_Enlargement != 1.0) m_Mesh.Transform(Math::Utility::EnlargedBy(m_Enlargement));
    }
    ~EnlargedScope() {
        if (m_Enlargement != 1.0) m_Mesh.Transform(Math::Utility::EnlargedBy(1.0 / m_Enlargement));
    }
    EnlargedScope(const EnlargedScope&) = delete;
    EnlargedScope& operator=(const EnlargedScope&) = delete;

private:
    Mesh& m_Mesh;
    const double m_Enlargement;
};

}  // namespace kyl::Data::Surface::Details
