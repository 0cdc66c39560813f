// Judging circles by their surroundings follows the density of a cloud, which one radius for all can't. Regions of
// accepted triangles grow from the smallest ones, always by the smallest triangle at their rim. One is accepted when
// its radius is at most k times the mean of the accepted ones at its corners, weighted by their angles there, or when
// it borders a larger accepted one. What is never accepted is rejected.
#include "kyl/algo/selection/AlphaShape_internal.h"

#include <algorithm>
#include <array>
#include <cassert>
#include <limits>
#include <numbers>
#include <queue>

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/ScratchOf.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/math/geometry/Circles.h"
#include "kyl/math/Matrix3x3.h"
#include "kyl/platform/Exception.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Selection::Details {

using Multithread::Indices;
using Multithread::TBBHelper::ParallelForEach;
using Records = iS3_AlphaShapeTri::Records;

namespace {

// Whether all triangles show the same side to the direction.
bool IsFacing(const MeshCore& mesh, const GVector3& direction) {
    const auto normalOf = [](const Triangle* t) { return t->GetNormal(0); };
    // The first triangle decides which side counts, so a mesh seen wholly from behind passes too.
    // A triangle edge-on to the direction fails, as its projection would be a line without a
    // circumcircle.
    const bool isFromBehind = !mesh.Triangles.empty() && Dot(direction, normalOf(mesh.Triangles[0])) < 0.0;
    return std::all_of(mesh.Triangles.begin(), mesh.Triangles.end(), [&](const Triangle* t) {
        double dot = 0.0;
        return !GVector3::ProdScalPerp(dot, direction, normalOf(t)) && (dot < 0.0) == isFromBehind;
    });
}

double CircumRadiusOf(const Triangle& t, int mode, const std::vector<GPointDouble>* points) {
    if (mode == iS3_AlphaShapeTri::InSpace)
        return std::sqrt(Math::Extraction::Circle3Points3D(t.Corner(0), t.Corner(1), t.Corner(2)));
    const auto seen = [&](int k) -> const GPointDouble& {
        return mode == iS3_AlphaShapeTri::OfPoints ? (*points)[t.Vertex[k]->TableIndex] : t.Corner(k);
    };
    GPointDouble centre;
    double square = 0.0;
    Math::Extraction::Circle3Points2D(centre, square, seen(0), seen(1), seen(2));
    return std::sqrt(square);
}

// Triangles go by their table indices here.
class Growth {
public:
    Growth(const MeshCore& mesh, double factor, Records& records, Thermometer* progress)
        : m_Factor(factor),
          m_Records(records),
          m_Vertices(mesh.Vertices.size()),
          m_IsAccepted(records.size()),
          m_IsQueued(records.size()),
          m_Steps(progress, double(records.size())) {}

    // Seeds are tried from the smallest radius up. Beside accepted triangles a seed must pass
    // their limit: with factor 3 and a mean of 1 around it, a radius of 2.9 may start a region,
    // 3.5 may not. Where nothing around is accepted the mean is 0, and the triangle may try.
    void RejectWhatIsNotReached() {
        std::vector<Entry> seeds;
        seeds.reserve(m_Records.size());
        for (std::uint32_t t = 0; t < m_Records.size(); ++t) seeds.push_back(EntryOf(t));
        std::sort(seeds.begin(), seeds.end());
        for (const auto& [radius, t] : seeds) {
            if (m_IsAccepted[t]) continue;
            const double mean = MeanAround(t);
            if (mean == 0.0 || m_Factor * mean > radius) GrowFrom(t);
        }
        for (std::size_t t = 0; t < m_Records.size(); ++t) m_Records[t].Rejected = !m_IsAccepted[t];
    }

private:
    using Entry = std::pair<double, std::uint32_t>;  // radius, triangle

    Entry EntryOf(std::uint32_t t) const {
        const double radius = m_Records[t].CircumRadius;
        // NaN would break the strict order that the sort and the heap need; as infinity it comes
        // last.
        return {std::isnan(radius) ? std::numeric_limits<double>::infinity() : radius, t};
    }
    iS3_AlphaShapeVtx& CornerOf(std::uint32_t t, int k) {
        return m_Vertices[m_Records[t].Triangle->Vertex[k]->TableIndex];
    }
    static double Mean(double weightedRadii, double angles) { return angles == 0.0 ? 0.0 : weightedRadii / angles; }
    // The sums of the corners are pooled, not their means averaged. A neighbour of radius 1 with
    // 135 degrees at two corners and one of radius 4 with 45 degrees at the third give (135 + 180)
    // / 180 = 1.75, so factor 3 allows up to 5.25.
    double MeanAround(std::uint32_t t) {
        const iS3_AlphaShapeVtx &a = CornerOf(t, 0), &b = CornerOf(t, 1), &c = CornerOf(t, 2);
        return Mean(a.WeightedRadiusSum + b.WeightedRadiusSum + c.WeightedRadiusSum,
                    a.AngleSum + b.AngleSum + c.AngleSum);
    }

    // The queued mark keeps a triangle from standing in the rim twice. It is cleared on leaving,
    // so a refused one can come back.
    void Enqueue(std::uint32_t t) {
        if (m_IsAccepted[t] || m_IsQueued[t]) return;
        m_IsQueued[t] = true;
        m_Rim.push(EntryOf(t));
    }

    bool IsAcceptable(std::uint32_t t) {
        assert(!m_IsAccepted[t]);  // else its corners would count it twice
        const iS3_AlphaShapeTri& record = m_Records[t];
        if (m_Factor * MeanAround(t) >= record.CircumRadius) return true;
        // This matters where small triangles pull the mean down: with factor 3 and a mean of 1.5
        // the limit is 4.5, yet a radius of 4.8 passes beside an accepted 5.
        return std::any_of(record.Triangle->Neighbor, record.Triangle->Neighbor + 3, [&](const Triangle* n) {
            return n && m_IsAccepted[n->TableIndex] && m_Records[n->TableIndex].CircumRadius > record.CircumRadius;
        });
    }

    void Accept(std::uint32_t t, bool wakesOthers) {
        iS3_AlphaShapeTri& record = m_Records[t];
        // Marked before the corners are visited, since t may still stand in a Waiting list there,
        // and Enqueue must pass over it.
        m_IsAccepted[t] = true;
        record.SetAside = false;
        for (int k = 0; k < 3; ++k) {
            iS3_AlphaShapeVtx& v = CornerOf(t, k);
            const double before = Mean(v.WeightedRadiusSum, v.AngleSum);
            v.WeightedRadiusSum += record.CircumRadius * record.Angles[k];
            v.AngleSum += record.Angles[k];
            // A mean that falls gives no refused triangle a better chance. Radius 1 over 2
            // radians, joined by radius 2 over 1 radian, lifts the mean from 1 to 4/3, and the
            // limit under factor 3 from 3 to 4. Those woken leave the list; LetWait enters them
            // again if they are refused once more.
            if (wakesOthers && before != 0.0 && Mean(v.WeightedRadiusSum, v.AngleSum) > before) {
                for (const std::uint32_t waiting : v.Waiting) Enqueue(waiting);
                v.Waiting.clear();
            }
            if (const Triangle* const n = record.Triangle->Neighbor[k]) Enqueue(n->TableIndex);
        }
    }

    void LetWait(std::uint32_t t) {
        for (int k = 0; k < 3; ++k) {
            iS3_AlphaShapeVtx& v = CornerOf(t, k);
            // The search keeps out duplicates, as an accepted neighbour can queue a triangle that
            // is still waiting at another corner.
            if (v.AngleSum != 0.0 && std::find(v.Waiting.begin(), v.Waiting.end(), t) == v.Waiting.end())
                v.Waiting.push_back(t);
        }
    }

    void GrowFrom(std::uint32_t seed) {
        // Kept, as taking the seed's share off again would leave a trace of rounding where there was nothing.
        std::array<std::pair<double, double>, 3> sums;
        for (int k = 0; k < 3; ++k) sums[k] = {CornerOf(seed, k).AngleSum, CornerOf(seed, k).WeightedRadiusSum};
        // The seed wakes nobody: it may be taken back, and Waiting lists cleared on its account
        // would stay cleared.
        Accept(seed, false);

        bool hasGrown = false;
        // The rim runs empty before the seed is judged, so no candidate is carried over to the
        // next one. While the seed stands alone a refusal is not entered in the Waiting lists, so
        // a seed taken back leaves nothing there.
        while (!m_Rim.empty()) {
            const std::uint32_t t = m_Rim.top().second;
            m_Rim.pop();
            m_IsQueued[t] = false;
            if (IsAcceptable(t)) {
                hasGrown = true;
                Accept(t, true);
                m_Steps.Progress(1.0, ProgressMode::Increment);
            } else if (hasGrown) {
                LetWait(t);
            }
        }
        if (hasGrown) return;
        // With factor 3, a seed of radius 1 amid triangles of radius 10 grows nothing. Once its
        // share is gone the mean around it is 0 again, so a large triangle can be a seed in its
        // turn, and then takes the small one in.
        m_IsAccepted[seed] = false;
        m_Records[seed].SetAside = true;
        for (int k = 0; k < 3; ++k) std::tie(CornerOf(seed, k).AngleSum, CornerOf(seed, k).WeightedRadiusSum) = sums[k];
    }

    double m_Factor;
    Records& m_Records;
    std::vector<iS3_AlphaShapeVtx> m_Vertices;
    std::vector<bool> m_IsAccepted, m_IsQueued;
    std::priority_queue<Entry, std::vector<Entry>, std::greater<>> m_Rim;
    General::ThermProgress m_Steps;
};

}  // namespace

void iS3_AlphaShapeVtx::ComputePointInNewCS(const GPolyhedron& mesh, const GVector3& direction,
                                            std::vector<GPointDouble>& points) {
    // The first two rows span the plane across the direction. How they are turned within it is
    // free, as a turn changes no radius.
    Math::Algebra::Matrix3x3 frame;
    frame.InitLandmarkZ(direction);
    points.resize(mesh.Vertices.size());
    ParallelForEach(Indices(points), [&](std::size_t i) {
        const GVector3 p(mesh.Vertices[i]->Position);
        points[i] = {Dot(frame.Row(0), p), Dot(frame.Row(1), p), 0.0};
    });
}

void iS3_AlphaShapeTri::ComputeInfoOfTriangle(GPolyhedron& mesh, int mode, double* minMax,
                                              const std::vector<GPointDouble>* points, Records& records) {
    // Rounding can push the dot product of two unit vectors just past 1, where acos gives NaN.
    const auto angle = [](const GVector3& a, const GVector3& b) { return std::acos(std::clamp(Dot(a, b), -1.0, 1.0)); };
    // Sized before the parallel loop, in which each step fills its own record. Scratch then points
    // into this list, so it must not be resized while those pointers are in use.
    records.resize(mesh.Triangles.size());
    ParallelForEach(Indices(records), [&](std::size_t i) {
        iS3_AlphaShapeTri& record = records[i];
        Data::Primitive::Triangle& t = *mesh.Triangles[i];
        record.Triangle = &t;
        Data::Surface::ScratchOf<Data::Primitive::Triangle, iS3_AlphaShapeTri>::Attach(t, record);
        record.CircumRadius = CircumRadiusOf(t, mode, points);
        GVector3 from0To1 = t.Corner(1) - t.Corner(0), from2To1 = t.Corner(1) - t.Corner(2);
        GVector3 from2To0 = t.Corner(0) - t.Corner(2);
        // Normalize returns the length and leaves a unit vector, which the angles below need, so
        // this line must stay ahead of them.
        record.MaxEdgeLength = std::max({from0To1.Normalize(), from2To1.Normalize(), from2To0.Normalize()});
        // Both vectors point at corner 1, which gives the same angle as if both led away from it.
        // Corner 0 gets what is missing to pi.
        record.Angles[1] = angle(from2To1, from0To1);
        record.Angles[2] = angle(from2To0, from2To1);
        record.Angles[0] = std::numbers::pi - record.Angles[1] - record.Angles[2];
    });
    if (!minMax) return;
    minMax[0] = std::numeric_limits<double>::max();
    minMax[1] = -minMax[0];
    for (const iS3_AlphaShapeTri& record : records) {
        minMax[0] = std::min(minMax[0], record.MaxEdgeLength);
        minMax[1] = std::max(minMax[1], record.MaxEdgeLength);
    }
}

void iS3_AlphaShapeTri::ComputeAlphaShape(const GPolyhedron& mesh, double parameter, Records& records,
                                          Thermometer* progress) {
    const bool isRelative = parameter <= 0.0;
    for (iS3_AlphaShapeTri& record : records) {
        record.SetAside = false;
        record.Rejected = !isRelative && record.CircumRadius > parameter;
    }
    if (!isRelative) return;
    Growth(mesh, parameter < -1.0 ? -parameter : 3.0, records, progress).RejectWhatIsNotReached();
    RestoreSmallPackets(records);
}

// One or two rejected triangles amid kept ones are no hole. They touch no other rejected one, so the order is free.
void iS3_AlphaShapeTri::RestoreSmallPackets(Records& records) {
    // The only rejected neighbour; the record itself without one; null with several, or at a border.
    const auto partnerOf = [&records](iS3_AlphaShapeTri& record) -> iS3_AlphaShapeTri* {
        iS3_AlphaShapeTri* partner = &record;
        for (const auto* const n : record.Triangle->Neighbor) {
            if (!n) return nullptr;
            iS3_AlphaShapeTri& other = records[n->TableIndex];
            if (!other.Rejected) continue;
            if (partner != &record && partner != &other) return nullptr;
            partner = &other;
        }
        return partner;
    };
    for (iS3_AlphaShapeTri& record : records) {
        iS3_AlphaShapeTri* const partner = record.Rejected ? partnerOf(record) : nullptr;
        // The partnership must be mutual. In a row of three, the outer ones name the middle one,
        // which has two rejected neighbours and gets null, so all three stay rejected. A lone
        // triangle is its own partner.
        if (partner && partnerOf(*partner) == &record) record.Rejected = partner->Rejected = false;
    }
}

AlphaShape_internal::Classification AlphaShape_internal::Compute(GPolyhedron& mesh, double parameter,
                                                                 const GVector3& direction, Thermometer* progress) try {
    // The claims span the whole call, as the Scratch of the triangles will point into records, a
    // local that ends with it.
    const Data::Surface::ScratchClaim<MeshVertex> vertexScratch(mesh);
    const Data::Surface::ScratchClaim<Triangle> triangleScratch(mesh);
    const int mode = direction.equals({})                       ? iS3_AlphaShapeTri::InSpace
                     : direction.x == 0.0 && direction.y == 0.0 ? iS3_AlphaShapeTri::AlongZ
                                                                : iS3_AlphaShapeTri::OfPoints;
    if (mode != iS3_AlphaShapeTri::InSpace && !IsFacing(mesh, direction)) return {{}, {}, NotFacing};

    Records records;
    {
        // The points are freed with this block, before the growth starts. In the other modes the
        // list stays empty and is not read.
        std::vector<GPointDouble> points;
        if (mode == iS3_AlphaShapeTri::OfPoints) iS3_AlphaShapeVtx::ComputePointInNewCS(mesh, direction, points);
        iS3_AlphaShapeTri::ComputeInfoOfTriangle(mesh, mode, nullptr, &points, records);
    }
    iS3_AlphaShapeTri::ComputeAlphaShape(mesh, parameter, records, progress);
    Classification result;
    for (unsigned t = 0; t < records.size(); ++t)
        (records[t].Rejected ? result.RejectedTriangles : result.KeptTriangles).push_back(t);
    return result;
} catch (...) {
    HandleException();
    return {{}, {}, Failed};
}

}  // namespace kyl::Algo::Selection::Details
