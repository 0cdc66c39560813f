// A direction outside the cone sees some of its sides from behind, a run of neighbours. It joins the corners at the two
// ends of that run, and hides the corners within it.
#include "kyl/math/GSolidAngle.h"

#include <algorithm>

#include "kyl/foundation/Exceptions.h"
#include "kyl/math/Scalars_internal.h"

namespace kyl::Math::Algebra {

using Utility::EPSIL_DBLE;

int GSolidAngle::Insert(const GVector3& v) {
    const GVector3 u = v.Normalized();
    if (!u.IsValid()) return Fit::Inside;

    if (m_Corners.empty()) {
        m_Corners.reserve(4);
        m_Corners.push_back({u, {}});
        return Fit::Grows;
    }
    if (m_Corners.size() == 1) {
        Corner& first = m_Corners[0];
        const double cosine = Dot(u, first.dir);
        if (m_Threshold > cosine) return Fit::No;
        if ((first.dir - u).SquareLength() < Utility::s_AbsoluteAccuracy) return Fit::Inside;
        const GVector3 normal = Cross(u, first.dir);
        const double sine = normal.Length();
        if (sine < EPSIL_DBLE) return cosine >= 0.0 ? Fit::Inside : Fit::No;
        first.normal = -normal / sine;
        m_Corners.push_back({u, normal / sine});
        return Fit::Grows;
    }

    Place place{};
    const int answer = Look(u, place);
    if (answer != Fit::Grows) return answer;
    if (place.from == place.to) {
        m_Corners[place.from].dir = u;
        return Fit::Grows;
    }

    const GVector3 toNext = Cross(u, m_Corners[place.to].dir), toNew = Cross(m_Corners[place.from].dir, u);
    const double toNextLength = toNext.Length(), toNewLength = toNew.Length();
    if (toNextLength < EPSIL_DBLE || toNewLength < EPSIL_DBLE) return Fit::Inside;

    // The corner before the new one comes to the front, and what is hidden stands between it and "to".
    std::rotate(m_Corners.begin(), m_Corners.begin() + std::ptrdiff_t(place.from), m_Corners.end());
    const std::size_t count = m_Corners.size(), hidden = (place.to + count - place.from) % count - 1;
    m_Corners[0].normal = toNew / toNewLength;
    const Corner corner{u, toNext / toNextLength};
    if (hidden == 0) {
        m_Corners.insert(m_Corners.begin() + 1, corner);
    } else {
        m_Corners[1] = corner;
        m_Corners.erase(m_Corners.begin() + 2, m_Corners.begin() + 1 + std::ptrdiff_t(hidden));
    }
    return Fit::Grows;
}

int GSolidAngle::Check(const GVector3& v) const {
    const GVector3 u = v.Normalized();
    if (!u.IsValid()) return Fit::Inside;
    if (m_Corners.empty()) return Fit::Grows;
    if (m_Corners.size() == 1) {
        const double cosine = Dot(u, m_Corners[0].dir);
        if (m_Threshold > cosine) return Fit::No;
        return Cross(u, m_Corners[0].dir).Length() >= EPSIL_DBLE ? Fit::Grows : cosine >= 0.0 ? Fit::Inside : Fit::No;
    }
    Place place{};
    return Look(u, place);
}

// For two corners and more.
int GSolidAngle::Look(const GVector3& u, Place& place) const {
    for (const Corner& corner : m_Corners)
        if (m_Threshold > Dot(u, corner.dir)) return Fit::No;

    const std::size_t count = m_Corners.size();
    std::size_t from = count, to = count;  // of the sides that are seen from behind
    bool inPlane = true;                   // of every side so far
    for (std::size_t i = 0; i < count && to == count; ++i) {
        const Corner& corner = m_Corners[i];
        const double height = Dot(u, corner.normal);
        if (height < -EPSIL_DBLE) {
            inPlane = false;
            if (from == count) from = i;
            continue;
        }
        if (height >= EPSIL_DBLE)
            inPlane = false;
        else if (Utility::EqualR(u, corner.dir))
            return Fit::Inside;
        else if (Utility::EqualR(u, -corner.dir))
            return Fit::No;
        if (from != count) to = i;
    }

    if (count == 2 && inPlane) {  // on the circle through both: between them, or beyond one of them
        const GVector3 &first = m_Corners[0].dir, &second = m_Corners[1].dir, chord = second - first;
        if (chord.SquareLength() < Utility::ZERO_DBLE) throw Exception::E_InconsistentValue();
        const double t = Dot(u - first, chord) / chord.SquareLength();
        if (t >= 0.0 && t <= 1.0) return Dot(first + second, u) > EPSIL_DBLE ? Fit::Inside : Fit::No;
        // The corner that would be replaced must lie between the two others, not across the sphere from them.
        const std::size_t replaced = t < 0.0 ? 0 : 1;
        if (Dot(m_Corners[1 - replaced].dir + u, m_Corners[replaced].dir) <= EPSIL_DBLE) return Fit::No;
        place = {replaced, replaced};
        return Fit::Grows;
    }

    if (from == count) return Fit::Inside;
    if (to == count) {
        if (from == 0) return Fit::No;  // seen from behind by all: across the sphere
        to = 0;
    } else if (from == 0) {  // the run may have begun before the first corner
        for (std::size_t before = count - 1; before != to && Dot(u, m_Corners[before].normal) < 0.0; --before)
            from = before;
    }
    place = {from, to};
    return Fit::Grows;
}

GVector3 GSolidAngle::GetNormal() const {
    GVector3 dirs, normals;
    for (const Corner& corner : m_Corners) {
        dirs += corner.dir;
        normals += corner.normal;
    }
    if (m_Corners.size() < 3) return dirs;

    // Of both sums, the one that keeps farther from being at a right angle to a corner.
    double lowestOfDirs = NoLimit, lowestOfNormals = NoLimit;
    for (const Corner& corner : m_Corners) {
        lowestOfDirs = std::min(lowestOfDirs, Dot(dirs, corner.dir));
        lowestOfNormals = std::min(lowestOfNormals, Dot(normals, corner.dir));
    }
    return lowestOfDirs >= 0.0 && lowestOfDirs > lowestOfNormals ? dirs : normals;
}

}  // namespace kyl::Math::Algebra
