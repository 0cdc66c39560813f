// The best shaped ear is cut until three corners are left.
//
// The shape alone would spoil closed surfaces: with ears outside their polygon, with a rest that has no area, and with
// one diagonal in both faces at a vertex that has no others. So such cuts come last.
#include "kyl/io/surface/import/FaceCutter_internal.h"

#include <algorithm>
#include <ranges>
#include <utility>

#include "kyl/math/geometry/KylGeom.h"
#include "kyl/math/Scalars_internal.h"

namespace kyl::IO::MeshImport {

namespace {

// A corner that is a millionth of a line's length away from it lies on it.
constexpr double OnLine = 1e-6;
// Up to so many corners, all ears are judged anew after each cut, as the face may be warped. In a flat one, only the
// two beside the cut change.
constexpr std::size_t FewCorners = 9;

template <class Points>
GVector3 NormalOf(const Points& face) {
    GVector3 normal;
    for (std::size_t i = 2; i < face.size(); ++i) normal += Cross(face[i - 1] - face[0], face[i] - face[0]);
    return normal.Normalized();
}

template <class Points>
bool TurnsOneWay(const Points& face) {
    const GVector3 normal = NormalOf(face);
    for (std::size_t i = 0; i < face.size(); ++i) {
        const GPointDouble &a = face[i], &b = face[(i + 1) % face.size()], &c = face[(i + 2) % face.size()];
        if (!(Dot(Cross(b - a, c - a), normal) > OnLine * (c - a).SquareLength())) return false;
    }
    return true;
}

}  // namespace

bool IsConvex(std::span<const GPointDouble> face) { return TurnsOneWay(face); }

void FaceCutter::Begin(std::span<const GPointDouble> face, IsTaken isTaken) {
    m_Left.clear();
    for (const GPointDouble& p : face) m_Left.push_back({p, m_Left.size()});
    if (face.size() > FewCorners) m_Normal = NormalOf(face);
    m_IsTaken = std::move(isTaken);
}

std::array<std::size_t, 3> FaceCutter::Cut() {
    const std::size_t n = m_Left.size(), start = n == 3 ? 0 : FindBestEar();
    const std::array triangle{At(start).Place, At(start + 1).Place, At(start + 2).Place};
    m_Left[start].Known.reset();
    m_Left[(start + n - 1) % n].Known.reset();
    m_Left.erase(m_Left.begin() + std::ptrdiff_t(start + 1));
    return triangle;
}

// Whether the triangle of the corners from "start" on lies within the polygon, as seen along its normal.
bool FaceCutter::IsEar(std::size_t start) const {
    const auto turn = [this](const GPointDouble& a, const GPointDouble& b, const GPointDouble& c) {
        return Dot(Cross(b - a, c - a), m_Normal);
    };
    const GPointDouble &a = At(start).Position, &b = At(start + 1).Position, &c = At(start + 2).Position;
    if (!(turn(a, b, c) > 0.0)) return false;
    const double onCut = -OnLine * (c - a).SquareLength();
    for (std::size_t k = 3; k < m_Left.size(); ++k) {
        const GPointDouble& p = At(start + k).Position;
        if (turn(c, a, p) >= onCut && turn(a, b, p) > 0.0 && turn(b, c, p) > 0.0) return false;
    }
    return true;
}

// Its first corner, which is never the last one of the polygon: there are always two ears.
std::size_t FaceCutter::FindBestEar() {
    const bool isJudgedAnew = m_Left.size() <= FewCorners;
    if (isJudgedAnew) m_Normal = NormalOf(m_Left | std::views::transform(&Corner::Position));
    std::size_t best = 0;
    Flaws least(true, true, NoLimit);
    for (std::size_t i = 0; i + 1 < m_Left.size(); ++i) {
        std::optional<Flaws>& flaws = m_Left[i].Known;
        if (isJudgedAnew || !flaws)
            flaws = {m_IsTaken && m_IsTaken(At(i).Place, At(i + 2).Place), !IsEar(i),
                     KylGeom::AspectRatioSq(At(i).Position, At(i + 1).Position, At(i + 2).Position)};
        if (!(std::get<double>(*flaws) > 0.0) || *flaws >= least) continue;
        least = *flaws;
        best = i;
    }
    return best;
}

bool IndexedFaceCutter::IsFan(std::span<const std::uint32_t> face, std::span<const GPointDouble> points) {
    if (face.size() == 3 || std::ranges::any_of(face, [&](std::uint32_t i) { return i >= points.size(); })) return true;
    return TurnsOneWay(face | std::views::transform([&](std::uint32_t i) -> const GPointDouble& { return points[i]; }));
}

bool IndexedFaceCutter::BeginToCut() {
    m_TrianglesLeft = 0;
    if (m_Face.size() < 3) return false;
    if (!IsFan(m_Face, m_Points)) {
        if (m_Face.size() > FaceCutter::MostCorners) return false;
        std::vector<GPointDouble> places;
        for (const std::uint32_t i : m_Face) places.push_back(m_Points[i]);
        m_Cutter.Begin(places, [this](std::size_t a, std::size_t b) {
            return m_Cuts.contains(std::minmax(m_Face[a], m_Face[b]));
        });
    }
    m_TrianglesLeft = m_Face.size() - 2;
    return true;
}

std::array<std::uint32_t, 3> IndexedFaceCutter::CutEar() {
    const auto [a, b, c] = m_Cutter.Cut();
    if (m_Cutter.HasMore()) m_Cuts.insert(std::minmax(m_Face[a], m_Face[c]));
    return {m_Face[a], m_Face[b], m_Face[c]};
}

}  // namespace kyl::IO::MeshImport
