// Delaunay refinement and carving. The tetrahedrization starts as a box around the data, all of it internal. Then the
// largest face of the front is taken, again and again. If the tetrahedron behind it is empty, it is carved. Otherwise
// its circumcentre is projected on the data, and a point at the distance Offset from there is inserted. That point lies
// in its circumsphere, so it gives way to smaller ones; those of them that are exposed and empty are carved at once. A
// tetrahedron that meets the data is never carved, which is why the skin holds them all at any time.
//
// What becomes of a face depends on its tetrahedron alone, so each is tried once: the queue holds only new faces.
#include "kyl/algo/extraction/pseudoconvexhull/CarvingWrapper.h"

#include <algorithm>
#include <cmath>

#include "kyl/algo/extraction/pseudoconvexhull/PseudoConvexHullHelpers.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/volume/GPolyVolum.h"
#include "kyl/data/surface/volume/PointInsertion_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/math/AccuracyWithin.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Extraction::Details {

using namespace PseudoConvexHullHelpers;

namespace {

// The faces shrink quickly at first and slowly in the end, so the gauge follows an exponential of their size.
class CarvingProgress {
public:
    CarvingProgress(Thermometer* gauge, double largestRadius, double alpha)
        : m_Progress(gauge, 1.0), m_Start(largestRadius / 2), m_End(alpha), m_Average(m_Start) {}

    void Reach(double radius) {
        m_Average = 0.9 * m_Average + 0.1 * std::min(radius, m_Start);
        const double way = m_Start > m_End ? std::min((m_Start - m_Average) / (m_Start - m_End), 1.0) : 0.0;
        m_Progress.Progress(std::expm1(6.9 * way) / 1000, ProgressMode::Position);  // e^6.9 is just below 1000
    }

private:
    General::ThermProgress m_Progress;
    double m_Start, m_End, m_Average;
};

}  // namespace

bool AreSizesValid(double alpha, double offset) { return std::isfinite(alpha) && offset >= 0.0 && offset <= alpha; }

double EnlargementOf(const GBBox& data, double alpha) {
    return Math::Utility::EnlargementFor(
        Math::Utility::AccuracyWithin(data.GetMaxDimension() + alpha, data.GetLowerPt()));
}

std::unique_ptr<GPolyVolum> MakeStartingBox(const GBBox& data, double growth, double alpha, double offset) {
    const double diagonal = data.GetDiagonalLength();
    const GVector3 direction = diagonal > 0.0 ? data.GetDiagonal() / diagonal : GVector3(1, 1, 1).Normalized();
    const double leastMargin = std::max({alpha + offset, 1e-3 * diagonal, 100 * Math::Utility::s_AbsoluteAccuracy});
    GVector3 margin = direction * (growth * alpha / 2);
    for (int axis = 0; axis < 3; ++axis) margin[axis] = std::max(margin[axis], leastMargin);
    const GPointDouble lower = data.GetLowerPt() - margin, upper = data.GetUpperPt() + margin;
    return std::make_unique<GPolyVolum>(lower.x, lower.y, lower.z, upper.x, upper.y, upper.z);
}

CarvingWrapper::CarvingWrapper(GPolyVolum* volume, double alpha, double offset, int maxNumberOfFaces,
                               bool repairPinching, Thermometer* thermometer)
    : m_PolyVolum(volume),
      m_Offset(offset),
      m_Alpha(alpha),
      m_MaxNumberOfFaces(maxNumberOfFaces),
      m_RepairPinching(repairPinching),
      m_Thermometer(thermometer) {}

// ---- The front

std::vector<FrontFace> CarvingWrapper::GetFront() const {
    std::vector<FrontFace> front;
    front.reserve(m_FrontFaces.size());
    for (const auto& [key, face] : m_FrontFaces) front.push_back(face);
    std::ranges::sort(front, FrontFaceCompare());
    return front;
}

void CarvingWrapper::AddToFront(GTetrah* t, int face) {
    const auto [entry, isNew] = m_FrontFaces.try_emplace(KeyOf(t, face));
    if (!isNew) return;
    entry->second = {t, face, GTetFace(t, face).FaceExcribedCircleRadius(), m_NextSerial++};
    if (IsWanted(entry->second)) m_FrontQueue.push(entry->second);
}

bool CarvingWrapper::IsInFront(const FrontFace& face) const {
    const auto entry = m_FrontFaces.find(KeyOf(face.Tetrah, face.Face));
    return entry != m_FrontFaces.end() && entry->second.Serial == face.Serial;
}

bool CarvingWrapper::IsWanted(const FrontFace& face) const {
    if (m_Wanted == Faces::Large) return face.Radius >= m_Alpha;
    for (int k = 0; k < 3; ++k)
        if (std::ranges::count(m_InitialVertices, face.Tetrah->GetVertex2(face.Face, k))) return true;
    return false;
}

void CarvingWrapper::UpdateTetraHull(GTetrah* t) {
    for (int f = 0; f < 4; ++f) {
        GTetrah* const neighbour = t->Neighbor[f];
        const bool isBacked = neighbour && IsTetraInternal(neighbour);
        if (IsTetraInternal(t) && !isBacked)
            AddToFront(t, f);
        else
            m_FrontFaces.erase(KeyOf(t, f));
        if (!isBacked) continue;
        if (IsTetraExternal(t))
            AddToFront(neighbour, t->Info[f].GetMatch());
        else
            m_FrontFaces.erase(KeyOf(neighbour, t->Info[f].GetMatch()));
    }
}

// ---- Carving

void CarvingWrapper::MarkTetras() {
    for (GTetrah* t : m_PolyVolum->Tetras) SetTetraInternal(t);
}

void CarvingWrapper::Carve(GTetrah* t) {
    SetTetraExternal(t);
    UpdateTetraHull(t);
}

void CarvingWrapper::UpdateNonTraversableTetras(bool seedFront) {
    if (seedFront)
        for (GTetrah* t : m_PolyVolum->Tetras)
            for (int f = 0; f < 4; ++f)
                if (IsTetraInternal(t) && !t->Neighbor[f]) AddToFront(t, f);
    for (const FrontFace& face : GetFront())
        if (IsTetraInternal(face.Tetrah) && face.Radius >= m_Alpha && !MeetsData(face.Tetrah)) Carve(face.Tetrah);
}

void CarvingWrapper::UpdateHull(const GPointDouble& point, unsigned) {
    // The deleted tetrahedra wait for the next insertion to use them again. They are few, as it takes more than it
    // gives.
    for (const GTetrah* deleted : m_PolyVolum->FreeTetras)
        for (int f = 0; f < 4; ++f) m_FrontFaces.erase(KeyOf(deleted, f));

    const TetraVertex* const last = m_PolyVolum->Vertices[m_PolyVolum->Vertices.size() - 1];
    const TetraVertex* const vertex = last->Position == point ? last : m_PolyVolum->PointToVertex(point);
    std::vector<GTetrah*> star;
    GTetrah::TetraAroundVrtx(vertex, star);
    for (GTetrah* t : star) SetTetraInternal(t);

    // Only from the outside, and through no face below Alpha: else carving leaks through gaps that are to be bridged.
    const auto isExposed = [&](GTetrah* t) {
        for (int f = 0; f < 4; ++f) {
            const GTetrah* const neighbour = t->Neighbor[f];
            if (!neighbour) return true;
            if (IsTetraExternal(neighbour) && GTetFace(t, f).FaceExcribedCircleRadius() >= m_Alpha) return true;
        }
        return false;
    };
    for (GTetrah* t : star)
        if (isExposed(t) && !MeetsData(t)) SetTetraExternal(t);
    for (GTetrah* t : star) UpdateTetraHull(t);
}

void CarvingWrapper::Advance(const FrontFace& face) {
    if (!MeetsData(face.Tetrah)) return Carve(face.Tetrah);
    GPointDouble point;
    if (!FindCarvingPoint(face.AsFace(), point)) return;
    const unsigned count = unsigned(m_PolyVolum->Tetras.size());
    const double leastSquareGap = Math::Utility::s_AbsoluteAccuracySquare;
    if (InsertPoint(*m_PolyVolum, point, {.VertexDistance = leastSquareGap}) == GPolyVolum::Inserted)
        UpdateHull(point, count);
}

void CarvingWrapper::CarveBehind(Faces faces, Thermometer* thermometer) {
    m_Wanted = faces;
    m_FrontQueue = {};
    for (const auto& [key, face] : m_FrontFaces)
        if (IsWanted(face)) m_FrontQueue.push(face);
    if (m_FrontQueue.empty()) return;

    const bool isLimited = faces == Faces::Large && m_MaxNumberOfFaces != 0;
    CarvingProgress progress(thermometer, m_FrontQueue.top().Radius, m_Alpha);
    while (!m_FrontQueue.empty()) {
        const FrontFace face = m_FrontQueue.top();
        m_FrontQueue.pop();
        if (!IsInFront(face)) continue;
        Advance(face);
        progress.Reach(face.Radius);
        if (isLimited && m_FrontFaces.size() > unsigned(m_MaxNumberOfFaces)) break;
    }
}

void CarvingWrapper::RemoveContourFaces() {
    if (!LiftRestrictions() && m_MaxNumberOfFaces == 0) return;
    StopGauge stopOnly(m_Thermometer);
    CarveBehind(Faces::AtBox, &stopOnly);
}

void CarvingWrapper::CarvingSurface() {
    m_InitialVertices.assign(m_PolyVolum->Vertices.begin(), m_PolyVolum->Vertices.end());
    MarkTetras();
    UpdateNonTraversableTetras(true);

    ProgressStages progress(m_Thermometer, {95, 5});
    CarveBehind(Faces::Large, progress.Next());
    progress.Next();
    RemoveContourFaces();
    PinchingRepair();
    RemoveIsolatedTetras();
    Trim();
    ExtractSurface();
}

}  // namespace kyl::Algo::Extraction::Details
