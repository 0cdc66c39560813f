// Where points sample a surface densely, a triangle of it lies between two tetrahedra whose spheres are on different
// sides, and hardly overlap. Spheres on the same side overlap deeply. So candidates are the faces whose spheres meet at
// a wide angle. No vertex lies in the smallest ball around such a face, as in the Gabriel complex.
//
// Each vertex chooses a closed fan among its candidates, where that is fairly flat and even. A triangle that all three
// corners have chosen is sure: the front would find it, too. In a scan with little noise, nearly all are. An edge of a
// sure triangle belongs to one fan at either end, so it has no third triangle. So sure triangles that share edges make
// patches, which are manifold by themselves.
#include "kyl/data/surface/volume/SurePatches_internal.h"

#include <algorithm>
#include <atomic>
#include <cassert>
#include <cmath>
#include <functional>

#include "kyl/data/primitive/Triangle.h"
#include "kyl/data/surface/volume/GPolyCont.h"
#include "kyl/data/surface/volume/GPolyVolum.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/platform/Progress.h"
#include "kyl/platform/table/DisjointSets.h"

namespace kyl::Data::Surface::FindSurface_internal {

using namespace Multithread;
using Primitive::GContElmChn;
using Primitive::GTetInfo;
using Primitive::NextCorner;

namespace {

// Of the cosine between two spheres: 1 when one touches the other from within, -1 from outside. Noise makes spheres
// small; with a larger limit, patches take up folds that it leaves.
constexpr double MostOverlap = 0.5;
constexpr std::size_t MostCandidates = 32;  // at a vertex; more are a tangle
// Of a triangle in its fan: the cosine of its angle with the fan's normal, and that times the mean radius over its own.
// As for the strictest level of the front: with 0.4, patches spanned the corners of openings, and left holes there.
constexpr double LeastQuality = 0.63;
constexpr std::size_t SmallestPatch = 32;  // triangles; the front is as fast with smaller ones
constexpr std::uint32_t None = 0xffffffff;
constexpr double TimeOfFront = 12.0;  // for a triangle, over that of one in a patch; as measured

// The cosine of the angle at which they meet.
double OverlapOf(const GTetrah& a, const GTetrah& b) {
    const double squares = a.SquareRadius + b.SquareRadius - (a.Centre - b.Centre).SquareLength();
    return squares / (2.0 * std::sqrt(a.SquareRadius * b.SquareRadius));
}

}  // namespace

// Spheres overlap deeply or hardly at all. The more noise there is, the more do neither.
double EstimateShareInDoubt(const GPolyVolum& volume) {
    constexpr std::size_t sampleCount = 5000;
    constexpr double least = -0.75, most = 0.5;
    constexpr double factor = 23.5;  // as measured, for noise of up to a tenth of the spacing
    const std::size_t step = volume.Tetras.size() / sampleCount + 1;
    double count = 0.0, between = 0.0;
    for (std::size_t i = 0; i < volume.Tetras.size(); i += step) {
        const GTetrah& t = *volume.Tetras[i];
        for (const GTetrah* const n : t.Neighbor) {
            if (!n) continue;
            const double overlap = OverlapOf(t, *n);
            ++count;
            between += overlap > least && overlap < most;
        }
    }
    return count > 0.0 ? std::min(1.0, factor * between * between / (count * count)) : 0.0;
}

SurePatches::SurePatches(const GPolyVolum& volume, double maxSquaredLength, General::Thermometer* progress)
    : m_Volume(volume) {
    ProgressStages stages(progress, {6, 1, 1});
    FindCandidates(stages.Next());
    m_Around = {volume.Vertices.size(), [this](const auto& add) {
                    for (std::uint32_t i = 0; i < m_Faces.size(); ++i)
                        for (const std::uint32_t v : m_Faces[i].Corners) add(v, i);
                }};
    m_FanSizes.resize(volume.Vertices.size());
    const auto find = [&](std::size_t v) { m_FanSizes[v] = std::uint8_t(FindFan(std::uint32_t(v), maxSquaredLength)); };
    TBBHelper::ParallelForEach(Indices(m_FanSizes), find, stages.Next());
    FindPatches(stages.Next());
}

void SurePatches::FindCandidates(General::Thermometer* progress) {
    constexpr std::size_t blockSize = 1 << 14;  // tetrahedra for each task
    const auto& tetras = m_Volume.Tetras;
    std::vector<std::vector<Face>> blocks((tetras.size() + blockSize - 1) / blockSize);
    const auto search = [&](std::size_t block) {
        const std::size_t end = std::min<std::size_t>((block + 1) * blockSize, tetras.size());
        for (std::size_t i = block * blockSize; i < end; ++i) {
            GTetrah* const t = tetras[i];
            for (int f = 0; f < 4; ++f) {
                const GTetrah* const n = t->Neighbor[f];
                if (!n || n->TableIndex < t->TableIndex || t->Info[f].Has(GTetInfo::Excluded)) continue;
                const double overlap = OverlapOf(*t, *n);
                if (!(overlap < MostOverlap)) continue;
                const auto corner = [&](int k) { return t->GetVertex2(f, k)->TableIndex; };
                blocks[block].push_back({t, std::uint32_t(f), float(overlap), {corner(0), corner(1), corner(2)}});
            }
        }
    };
    TBBHelper::ParallelForEach(Indices<std::size_t>(0, blocks.size(), 1), search, progress);
    std::vector<std::size_t> starts(blocks.size() + 1);
    for (std::size_t i = 0; i < blocks.size(); ++i) starts[i + 1] = starts[i] + blocks[i].size();
    m_Faces.resize(starts.back());
    TBBHelper::ParallelForEach(Indices<std::size_t>(0, blocks.size(), 1), [&](std::size_t i) {
        std::ranges::copy(blocks[i], m_Faces.begin() + std::ptrdiff_t(starts[i]));
    });
}

// ---- Fans

// By reverse delete: while the candidates make more than one closed fan, the one with the largest overlap goes. What is
// left is the fan whose worst face is best. Puts it in front of the other candidates, in order, and gives its size.
std::size_t SurePatches::FindFan(std::uint32_t v, double maxSquaredLength) {
    struct Leaf {
        float Overlap;
        std::uint32_t Face, A, B;  // A and B: the corners on the rim

        bool Has(std::uint32_t w) const { return A == w || B == w; }
        std::uint32_t Other(std::uint32_t w) const { return A == w ? B : A; }
    };
    const std::span<std::uint32_t> candidates = m_Around[v];
    if (candidates.size() > MostCandidates) return 0;
    std::array<Leaf, MostCandidates> buffer{};
    std::span<Leaf> leaves(buffer.data(), candidates.size());
    std::ranges::transform(candidates, leaves.begin(), [&](std::uint32_t i) {
        const auto [a, b] = m_Faces[i].CornersAfter(v);
        return Leaf{m_Faces[i].Overlap, i, a, b};
    });
    std::ranges::sort(leaves, {}, [](const Leaf& leaf) { return std::pair(leaf.Overlap, leaf.Face); });

    const auto dropLoose = [&] {  // a leaf without a neighbour on one side, and then those that hung on it
        const auto count = [&](std::uint32_t w) {
            return std::ranges::count_if(leaves, [w](const Leaf& leaf) { return leaf.Has(w); });
        };
        for (std::size_t i = 0; i < leaves.size();) {
            if (count(leaves[i].A) > 1 && count(leaves[i].B) > 1) {
                ++i;
                continue;
            }
            std::shift_left(leaves.begin() + std::ptrdiff_t(i), leaves.end(), 1);
            leaves = leaves.first(leaves.size() - 1);
            i = 0;
        }
    };
    // Turns round the vertex from leaf to leaf, and brings them in that order.
    const auto isOneFan = [&] {
        std::array<Leaf, MostCandidates> order{};
        std::ranges::copy(leaves, order.begin());
        const std::uint32_t start = order[0].A;
        std::uint32_t front = order[0].B;
        for (std::size_t i = 1; i < leaves.size(); ++i) {
            const auto begin = order.begin() + std::ptrdiff_t(i), end = order.begin() + std::ptrdiff_t(leaves.size());
            const auto hasFront = [&](const Leaf& leaf) { return leaf.Has(front); };
            const auto next = std::find_if(begin, end, hasFront);
            if (front == start || next == end || std::find_if(next + 1, end, hasFront) != end) return false;
            std::iter_swap(begin, next);
            front = order[i].Other(front);
        }
        if (front != start) return false;
        std::copy_n(order.begin(), leaves.size(), leaves.begin());
        return true;
    };
    for (dropLoose(); leaves.size() > 2 && !isOneFan(); dropLoose()) leaves = leaves.first(leaves.size() - 1);
    if (leaves.size() < 3) return 0;

    std::array<std::uint32_t, MostCandidates> rim;
    std::uint32_t front = leaves[0].A;
    for (std::size_t i = 0; i < leaves.size(); ++i) {
        rim[i] = front;
        front = leaves[i].Other(front);
        std::iter_swap(std::ranges::find(candidates, leaves[i].Face), candidates.begin() + std::ptrdiff_t(i));
    }
    return IsEven(v, {rim.data(), leaves.size()}, maxSquaredLength) ? leaves.size() : 0;
}

// Whether the triangles between a vertex and its rim are fairly flat and equal, and were seen from the same side, as
// far as the rays tell.
bool SurePatches::IsEven(std::uint32_t v, std::span<const std::uint32_t> rim, double maxSquaredLength) const {
    struct Shape {
        GVector3 Normal;
        double Radius;
    };
    std::array<Shape, MostCandidates> buffer;
    const std::span<Shape> shapes(buffer.data(), rim.size());
    const TetraVertex& centre = *m_Volume.Vertices[v];
    GVector3 normal;
    double meanRadius = 0.0;
    GVector3 p = m_Volume.Vertices[rim.back()]->Position - centre.Position;
    for (std::size_t i = 0; i < rim.size(); ++i) {
        const GVector3 q = m_Volume.Vertices[rim[i]]->Position - centre.Position;
        const GVector3 areaVector = Cross(p, q);
        const double area = areaVector.Length();
        if (!(area > 0.0) || q.SquareLength() > maxSquaredLength) return false;
        const double squares = p.SquareLength() * q.SquareLength() * (p - q).SquareLength();
        shapes[i] = {areaVector / area, std::sqrt(squares) / (2.0 * area)};
        normal += shapes[i].Normal;
        meanRadius += shapes[i].Radius / double(rim.size());
        p = q;
    }
    normal.Normalize();
    const auto fits = [&](const Shape& shape) {
        const double cosine = Dot(shape.Normal, normal);
        return cosine > LeastQuality && cosine * meanRadius > LeastQuality * shape.Radius;
    };
    if (!std::ranges::all_of(shapes, fits)) return false;
    if (!KnowsFront(centre, normal)) return true;
    const double side = Dot(centre.GetCompressedNormal(), normal);
    return std::ranges::all_of(rim, [&](std::uint32_t i) {
        const TetraVertex& w = *m_Volume.Vertices[i];
        return !KnowsFront(w, normal) || side * Dot(w.GetCompressedNormal(), normal) >= 0.0;
    });
}

// ---- Patches

void SurePatches::FindPatches(General::Thermometer* progress) {
    std::vector<std::uint8_t> votes(m_Faces.size());
    TBBHelper::ParallelForEach(Indices(m_FanSizes), [&](std::size_t v) {
        for (const std::uint32_t face : FanAt(std::uint32_t(v)))
            std::atomic_ref(votes[face]).fetch_add(1, std::memory_order_relaxed);
    });
    assert(std::ranges::all_of(votes, [](std::uint8_t count) { return count <= 3; }));  // one from each corner
    const auto isSure = [&](std::uint32_t face) { return votes[face] == 3; };

    // Element 2 i stands for face i seen from outside of its tetrahedron, and 2 i + 1 for its back. A set holds what is
    // seen from one side of the surface.
    Collection::DisjointSets sides(std::uint32_t(2 * m_Faces.size()));
    const auto unite = [&](std::size_t v) {
        const std::span<const std::uint32_t> fan = FanAt(std::uint32_t(v));
        for (std::size_t i = 0; i < fan.size(); ++i) {
            const std::uint32_t a = fan[i], b = fan[(i + 1) % fan.size()];
            if (!isSure(a) || !isSure(b)) continue;
            const auto [afterA, beforeA] = m_Faces[a].CornersAfter(std::uint32_t(v));
            const auto [afterB, beforeB] = m_Faces[b].CornersAfter(std::uint32_t(v));
            const std::uint32_t isOpposite = afterA != beforeB && beforeA != afterB;
            sides.unite_lock_free(2 * a, 2 * b + isOpposite);
            sides.unite_lock_free(2 * a + 1, 2 * b + 1 - isOpposite);
        }
    };
    TBBHelper::ParallelForEach(Indices(m_FanSizes), unite, progress);

    m_PatchOf.assign(m_Faces.size(), None);
    m_IsBack.resize(m_Faces.size());
    m_Made.resize(m_Faces.size());
    std::vector<std::uint32_t> patchOfRoot(m_Faces.size(), None);
    for (std::uint32_t i = 0; i < m_Faces.size(); ++i) {
        if (!isSure(i)) continue;
        const std::uint32_t front = sides.find(2 * i), back = sides.find(2 * i + 1);
        if (front == back) continue;  // a Möbius strip
        std::uint32_t& patch = patchOfRoot[std::min(front, back) / 2];
        if (patch == None) {
            patch = std::uint32_t(m_Patches.size());
            m_Patches.emplace_back();
        }
        m_Patches[patch].push_back(i);
        m_PatchOf[i] = patch;
        m_IsBack[i] = sides.find(2 * m_Patches[patch].front()) != front;
    }
    for (std::vector<std::uint32_t>& faces : m_Patches)
        if (faces.size() < SmallestPatch) faces = {};
}

// ---- Onto the contour

double SurePatches::ExpectWork() const {
    double sure = 0.0;
    for (const std::vector<std::uint32_t>& faces : m_Patches) sure += double(faces.size());
    const double all = std::max(sure, 2.0 * double(m_Volume.Vertices.size()));
    return sure + TimeOfFront * (all - sure);
}

double SurePatches::GetWorkDone(std::size_t triangleCount) const {
    return double(m_PlacedCount) + TimeOfFront * (double(triangleCount) - double(m_PlacedCount));
}

// The extraction may change tetrahedra meanwhile, and use the memory of old ones again.
bool SurePatches::IsThere(const Face& face) const {
    for (int k = 0; k < 3; ++k) {
        const TetraVertex* const w = face.Tetrah->GetVertex2(int(face.Number), k);
        if (!w || w->TableIndex != face.Corners[std::size_t(k)]) return false;
    }
    return true;
}

bool SurePatches::Place(const TetraVertex* v, GPolyCont& contour, SeedSet& seeds, const ExtractionOptions& options,
                        General::ThermProgress* progress) {
    if (v->TableIndex >= m_FanSizes.size()) return false;
    const std::span<const std::uint32_t> fan = FanAt(v->TableIndex);
    const auto found = std::ranges::find_if(fan, [&](std::uint32_t i) {
        return m_PatchOf[i] != None && !m_Patches[m_PatchOf[i]].empty() && IsThere(m_Faces[i]);
    });
    if (found == fan.end()) return false;
    const std::optional<bool> isTurnedThere = FindTurn(v, *found, options);
    if (!isTurnedThere) return false;
    const double seen = SeenFromFront(m_PatchOf[*found]);
    const bool isTurned = seen != 0.0 ? seen < 0.0 : *isTurnedThere;
    const std::vector<std::uint32_t> faces = TakeFreeFaces(m_PatchOf[*found]);
    if (faces.empty()) return false;
    const double doneBefore = GetWorkDone(contour.Triangles.size());
    const auto tell = [&](double share) {  // a patch may be nearly all of the surface
        if (progress) progress->Progress(doneBefore + share * double(faces.size()), General::ProgressMode::Position);
    };
    tell(0.0);  // a stop may wait
    MakeTriangles(faces, isTurned, contour);
    m_PlacedCount += faces.size();
    tell(0.4);

    std::vector<std::uint8_t> isAtBorder(faces.size());  // a bit for each corner
    constexpr std::size_t facesPerMove = 1024;           // of the gauge
    std::atomic<std::size_t> moveCount{0};
    TBBHelper::ParallelForEach(Indices(faces), [&](std::size_t i) {
        if (i % facesPerMove == 0) tell(0.4 + 0.4 * double(moveCount++ * facesPerMove) / double(faces.size()));
        for (std::size_t k = 0; k < 3; ++k) {
            const std::uint32_t w = m_Faces[faces[i]].Corners[k];
            const auto isMade = [&](std::uint32_t face) { return m_Made[face] != nullptr; };
            if (*std::ranges::find_if(FanAt(w), isMade) != faces[i]) continue;  // one triangle sees to each vertex
            JoinTriangles(w);
            if (!std::ranges::all_of(FanAt(w), isMade)) isAtBorder[i] |= 1 << k;
        }
    });
    tell(0.8);
    std::vector<std::uint32_t> border;
    for (std::size_t i = 0; i < faces.size(); ++i)
        for (std::size_t k = 0; k < 3; ++k)
            if (isAtBorder[i] >> k & 1) border.push_back(m_Faces[faces[i]].Corners[k]);
    // Where there is some noise, a border runs around every other vertex.
    OpenHoles(border, seeds, [&](double share) { tell(0.8 + 0.2 * share); });
    if (contour.Observer)
        for (const std::uint32_t i : faces) contour.Observer->Inserted(*m_Made[i]);
    tell(1.0);
    return true;
}

// Its area as the scanner saw it, less what was seen from behind. Some vertices have a wrong direction, and a patch may
// be nearly all of the surface: so no single one decides.
double SurePatches::SeenFromFront(std::uint32_t patch) const {
    const std::vector<std::uint32_t>& faces = m_Patches[patch];
    const auto add = [&](const auto& chunk, double sum) {
        for (const std::size_t i : chunk) {
            const Face& face = m_Faces[faces[i]];
            if (!IsThere(face)) continue;
            const GVector3 areaVector = face.Tetrah->GetNormal(int(face.Number)) * (m_IsBack[faces[i]] ? -1.0 : 1.0);
            for (const std::uint32_t corner : face.Corners) {
                const TetraVertex& v = *m_Volume.Vertices[corner];
                if (v.IsScanningDirectionSet()) sum += Dot(areaVector, v.GetCompressedNormal());
            }
        }
        return sum;
    };
    return TBBHelper::ParallelDeterministicReduce(Indices(faces), 0.0, add, std::plus());
}

std::optional<bool> SurePatches::FindTurn(const TetraVertex* v, std::uint32_t face, const ExtractionOptions& options) {
    const std::span<const std::uint32_t> fan = FanAt(v->TableIndex);
    if (!Block(v).Edge) {
        PrepareTriangleParams params(options);
        params.CalculateParameters(v);
        const auto isTooFar = [&](std::uint32_t w) {
            return (m_Volume.Vertices[w]->Position - v->Position).SquareLength() > params.maxSquaredLength;
        };
        for (const std::uint32_t i : fan)
            if (std::ranges::any_of(m_Faces[i].Corners, isTooFar)) return {};
        const GVector3 front = v->IsScanningDirectionSet() ? v->GetCompressedNormal() : v->AccumulatedNormal;
        return m_IsBack[face] != (Dot(m_Faces[face].Tetrah->GetNormal(int(m_Faces[face].Number)), front) < 0.0);
    }
    std::optional<bool> isTurned;
    Block(v).Edge->TurnAround([&](const GEdge& e) {
        const GContTri* const t = e.GetParentTriangle();
        if (!t || !t->Tetrah) return false;
        for (const std::uint32_t i : fan) {
            if (m_PatchOf[i] != m_PatchOf[face] || !IsThere(m_Faces[i])) continue;
            const GTetFace front(m_Faces[i].Tetrah, int(m_Faces[i].Number));
            if (t->GetFace() == front) isTurned = m_IsBack[i];
            if (t->GetFace() == front.OppositeFace()) isTurned = !m_IsBack[i];
        }
        return isTurned.has_value();
    });
    return isTurned;
}

// Those of a patch whose corners the surface hasn't reached. The patch is done then.
std::vector<std::uint32_t> SurePatches::TakeFreeFaces(std::uint32_t patch) {
    std::vector<std::uint32_t> faces = std::exchange(m_Patches[patch], {});
    std::vector<std::uint8_t> isFree(faces.size());
    TBBHelper::ParallelForEach(Indices(faces), [&](std::size_t i) {
        const Face& face = m_Faces[faces[i]];
        const auto isFreeCorner = [&](std::uint32_t w) { return !Block(m_Volume.Vertices[w]).Edge; };
        isFree[i] =
            IsThere(face) && std::ranges::all_of(face.Corners, isFreeCorner) && face.Tetrah->Neighbor[face.Number];
    });
    std::size_t count = 0;
    for (std::size_t i = 0; i < faces.size(); ++i)
        if (isFree[i]) faces[count++] = faces[i];
    faces.resize(count);
    return faces;
}

void SurePatches::MakeTriangles(const std::vector<std::uint32_t>& faces, bool isTurned, GPolyCont& contour) {
    const std::size_t first = contour.Triangles.size();
    contour.Triangles.Reallocate(first + faces.size(), true);
    std::vector<std::uint8_t> isShared(faces.size());
    TBBHelper::ParallelForEach(Indices(faces), [&](std::size_t i) {
        GTetFace face(m_Faces[faces[i]].Tetrah, int(m_Faces[faces[i]].Number));
        if (m_IsBack[faces[i]] != isTurned) face = face.OppositeFace();
        GTetrah* const t = face.Tetrah;
        contour.Triangles.SetElm(first + i, m_Made[faces[i]] = new GContTri(face));
        t->Info[face.Face].Set(GTetInfo::Covered);
        t->Neighbor[face.Face]->Info[t->Info[face.Face].GetMatch()].Set(GTetInfo::Excluded);
    });
    // Only one thread at a time may tell a tetrahedron of its triangles.
    const auto tell = [&](std::size_t i) {
        GContTri* const triangle = m_Made[faces[i]];
        triangle->Tetrah->SetContTri(triangle->Face, triangle);
    };
    TBBHelper::ParallelForEach(Indices(faces), [&](std::size_t i) {
        const auto isCovered = [](GTetInfo info) { return info.Has(GTetInfo::Covered); };
        isShared[i] = std::ranges::count_if(m_Made[faces[i]]->Tetrah->Info, isCovered) > 1;
        if (!isShared[i]) tell(i);
    });
    for (std::size_t i = 0; i < faces.size(); ++i)
        if (isShared[i]) tell(i);
}

// Links the triangles around a vertex that was free, and gives it its account of them.
void SurePatches::JoinTriangles(std::uint32_t index) {
    const TetraVertex* const v = m_Volume.Vertices[index];
    BlocInfoExtrSfr1& block = Block(v);
    const std::span<const std::uint32_t> fan = FanAt(index);
    double sum = 0.0;
    for (std::size_t i = 0; i < fan.size(); ++i) {
        GContTri *const t = m_Made[fan[i]], *const next = m_Made[fan[(i + 1) % fan.size()]];
        if (!t) continue;
        ++block.TriangleCount;
        sum += t->GetFace().FaceExcribedCircleRadius();
        const auto leaving = [v](GContTri& triangle) {  // the edge that starts at v
            return triangle.GetElm(triangle.GetVertex(0) == v ? 0 : triangle.GetVertex(1) == v ? 1 : 2);
        };
        GEdge* const e = leaving(*t);
        block.Edge = e;
        if (!next) continue;
        // They share the edge from v to one of their other corners. That corner may see to it, too: the lower one does.
        GEdge* const other = leaving(*next);
        const bool isFirst = e->Next()->Vertex == other->Prev()->Vertex;
        GEdge* const out = isFirst ? e : other;
        GEdge* const back = isFirst ? other->Prev() : e->Prev();
        if (out->Next()->Vertex->TableIndex > index) out->Link(back);
    }
    block.MeanRadius = sum / block.TriangleCount;
}

void SurePatches::OpenHoles(const std::vector<std::uint32_t>& border, SeedSet& seeds,
                            const std::function<void(double share)>& tell) {
    // A part of the fan at a vertex, between a free edge that ends there and another one that starts there.
    struct Part {
        GEdge *Ending = nullptr, *Starting = nullptr;
    };
    const auto findParts = [&](std::uint32_t index) {
        std::vector<Part> parts;
        const TetraVertex* const v = m_Volume.Vertices[index];
        const std::span<const std::uint32_t> fan = FanAt(index);
        const auto made = [&](std::size_t i) { return m_Made[fan[i % fan.size()]]; };
        for (std::size_t i = 0; i < fan.size(); ++i) {
            if (made(i) || !made(i + 1)) continue;
            Part& part = parts.emplace_back();
            for (std::size_t k = i + 1; made(k); ++k) {
                for (unsigned j = 0; j < 3; ++j) {
                    GEdge* const e = made(k)->GetElm(j);
                    if (e->Twin && e->Twin->IsTriangleEdge()) continue;
                    if (e->Vertex == v) part.Starting = e;
                    if (e->Next()->Vertex == v) part.Ending = e;
                }
            }
        }
        return parts;
    };
    assert(std::ranges::all_of(border, [&](std::uint32_t v) {
        return std::ranges::all_of(findParts(v), [](const Part& part) { return part.Ending && part.Starting; });
    }));
    std::size_t done = 0;
    const auto countOne = [&] { tell(double(++done) / (2.0 * double(border.size()))); };
    for (const std::uint32_t v : border) {
        countOne();
        for (const Part& part : findParts(v)) part.Ending->Link(new GContElmChn(m_Volume.Vertices[v]));
    }
    for (const std::uint32_t index : border) {
        countOne();
        TetraVertex* const v = m_Volume.Vertices[index];
        BlocInfoExtrSfr1& block = Block(v);
        const std::vector<Part> parts = findParts(index);
        assert(!parts.empty());
        for (std::size_t i = 0; i < parts.size(); ++i) {  // one round goes through all of them
            auto* const arriving = static_cast<GContElmChn*>(parts[i].Starting->Twin);
            arriving->PutBefore(*static_cast<GContElmChn*>(parts[(i + 1) % parts.size()].Ending->Twin));
        }
        block.HoleCount = std::int16_t(parts.size());
        block.Edge = parts.front().Ending->Twin;
        for (const std::uint32_t i : FanAt(index))
            if (m_Made[i]) block.GetAround().SolidAngle.Insert(m_Made[i]->GetFace().GetNormal());
        block.FanQuality = Requeued;
        seeds.insert(v);
    }
}

}  // namespace kyl::Data::Surface::FindSurface_internal
