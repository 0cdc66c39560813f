// Mostly all triangles are read at once, and linked on all cores, see TriangleSoup_internal.h. Those that carry more
// than places, values and textures, or of which there are too many before they are reduced, come one after the other,
// and find their corners and neighbours on the border of what was read before, see OpenBorder_internal.h. Both ways
// give the same mesh, but for repeated triangles of the latter, which stay.
//
// Huge files can be reduced while they are read. Then the triangles go into pieces, and when all pieces are full they
// are reduced and moved into the result. Triangles at the border of a piece stay as they are, since others hang on to
// their vertices.
#include "kyl/io/surface/import/PolyLoadHelper.h"

#include <oneapi/tbb/parallel_invoke.h>
#include <oneapi/tbb/parallel_sort.h>

#include <algorithm>
#include <array>
#include <cassert>
#include <cmath>
#include <unordered_map>
#include <vector>

#include "kyl/data/cloud/CloudCore.h"
#include "kyl/data/extradata/TriangleUVCoords.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/edit/OpenBorder_internal.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/MeshInvariants_internal.h"
#include "kyl/data/surface/repair/SeparateFans_internal.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/PopulateOnAllCores_internal.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/io/surface/import/DivergentNormals_internal.h"
#include "kyl/io/surface/import/FindAll_internal.h"
#include "kyl/io/surface/import/MemorySources.h"
#include "kyl/io/surface/import/ReducePoly.h"
#include "kyl/io/surface/import/RepeatedTriangles_internal.h"
#include "kyl/io/surface/import/TriangleSoup_internal.h"
#include "kyl/math/GVector3.h"
#include "kyl/platform/LargePages.h"
#include "kyl/platform/PoolReserve.h"
#include "kyl/platform/Progress.h"
#include "kyl/platform/Scope.h"
#include "kyl/platform/table/LargeTable.h"
#include "kyl/platform/Thread.h"
#include "kyl/texture/KylTextureStatic.h"

namespace kyl::Data::Surface::Helper::PolyLoadHelper {

using ExtraData::TriangleUVCoords;
using IO::MeshImport::FindAll;
using IO::MeshImport::FindNeedless;
using IO::MeshImport::MeshImportFormat;
using IO::MeshImport::MeshLineParser;
using IO::MeshImport::MeshReport;
using IO::MeshImport::ParsedTriangleInfo;
using IO::MeshImport::SoupLinks;
using IO::MeshImport::TriangleSoup;
using Multithread::Indices;
using Multithread::MakeSlotsOnAllCores;
using Multithread::TBBHelper::MakeBlockedRange;
using Multithread::TBBHelper::ParallelForEach;
using Primitive::NextCorner;
using Primitive::PreviousCorner;

namespace {

constexpr std::uint32_t MostPieces = 16;  // that wait to be reduced side by side, whole in memory
constexpr std::uint16_t NoTexture = Triangle::NoTexture;
constexpr double MostCoordinate = 1e36;  // beyond, squares and floats overflow

// Whether triangles run through each edge as often one way as the other. None may be there twice the same way round, as
// where solids lie in each other; nor be alone with its back at an edge, as at the border of a sheet with two sides.
bool AreSolidsSideBySide(const TriangleSoup& soup) {
    if (soup.GetPointCount() > SoupLinks::MostPoints) return false;
    const auto first = IO::MeshImport::FindFirstAtPlaces(soup);
    using Side = std::array<std::uint32_t, 4>;  // the ends of its edge in ascending order, the third one, which way
    std::vector<Side> sides;
    sides.reserve(3 * soup.GetTriangleCount());
    for (std::size_t t = 0; t < soup.GetTriangleCount(); ++t) {
        const auto place = [&](int k) { return first[soup.GetPoint(3 * t + std::size_t(k))]; };
        for (const int k : {0, 1, 2}) {
            const auto [low, high] = std::minmax({place(k), place(NextCorner(k))});
            sides.push_back({low, high, place(PreviousCorner(k)), place(k) == low});
        }
    }
    tbb::parallel_sort(sides);
    if (std::ranges::adjacent_find(sides) != sides.end()) return false;
    for (auto begin = sides.begin(); begin != sides.end();) {
        const auto end = std::find_if(
            begin, sides.end(), [&](const Side& side) { return side[0] != (*begin)[0] || side[1] != (*begin)[1]; });
        const auto rising = std::count_if(begin, end, [](const Side& side) { return side[3] == 1; });
        if (2 * rising != end - begin) return false;
        if (end - begin == 2 && begin[0][2] == begin[1][2]) return false;
        begin = end;
    }
    return true;
}

class Loader {
public:
    Loader(const LoadParameters& parameters, MeshLineParser& source, MeshReport& report, Cloud::GCloud* cloud)
        : m_Parameters(parameters),
          m_Source(source),
          m_Report(report),
          m_Cloud(cloud),
          m_VertexCount(source.VertexCount) {
        m_Reduction.Pieces.push_back(std::make_unique<GPolyhedron>());
    }

    LoadResult Run(General::Thermometer* progress) {
        if (m_Parameters.Flags & CountOnly) return Count();
        m_Progress = progress;
        double* const deviation = m_Parameters.ReductionDeviation;
        if (m_Parameters.Format == MeshImportFormat::Obj && deviation) *deviation = -1.0;
        if (MayBuildAtOnce()) {
            ProgressStages stages(progress, {1, 1});
            TriangleSoup soup;
            m_Source.TakeAll(soup, stages.Next());
            stages.Next();
            ThrowIfStopped(progress);
            BuildAtOnce(soup);
        } else {
            m_MayReduce = deviation && *deviation >= 0.0;
            AddOneByOne(progress);
            if (m_AreSolids) SeparateSolids();
            if (!m_IsReducing) SelectInnerTriangles(Piece());
        }
        m_Result.Code += m_Source.ErrorCount;
        m_Result.IsReduced = m_IsReducing;
        if (m_IsReducing) {
            ReducePieces(true);
        } else {
            m_Result.Mesh = std::move(m_Reduction.Pieces.front());
        }
        return std::move(m_Result);
    }

private:
    LoadResult Count() {
        MeshVertex corners[3];
        for (ParsedTriangleInfo info; m_Source.Next(corners, info); info = {}) ++m_Result.Code;
        m_Result.Status = LoadResult::Status::Counted;
        return std::move(m_Result);
    }

    bool MayBuildAtOnce() const {
        const double* const deviation = m_Parameters.ReductionDeviation;
        return m_Source.IsPlain && !m_Parameters.TriangleStep && !(deviation && *deviation >= 0.0 && IsHuge());
    }
    bool IsHuge() const {
        constexpr std::uint64_t FewestBytes = 50;  // for a triangle, in texts that don't tell how many they have
        const std::uint64_t expected = m_Source.ExpectedTriangles;
        return (expected > 0 ? expected : m_Source.Total / FewestBytes) > m_Parameters.PieceLength;
    }

    void AddOneByOne(General::Thermometer* progress) {
        General::ThermProgress steps(progress, double(m_Source.Total));
        PoolReserve reserve;
        std::vector<std::size_t> needless;
        if (!m_Source.IsPlain) {
            TriangleSoup places;
            m_Source.TakeAll(places, nullptr);
            needless = FindNeedless(places, progress);
            Remove(places, needless);
            Remove(places, FindUnusable(places));
            m_AreSolids =
                !m_MayReduce && !m_Parameters.TriangleStep && !LinkSoup(places, true) && AreSolidsSideBySide(places);
        }
        auto nextNeedless = needless.begin();
        MeshVertex corners[3];
        std::uint64_t count = 0;
        for (ParsedTriangleInfo info; m_Source.Next(corners, info); info = {}) {
            ++count;
            if (nextNeedless != needless.end() && *nextNeedless == count - 1) {
                ++nextNeedless;
                continue;
            }
            if (m_Parameters.TriangleStep && *m_Parameters.TriangleStep > 1 &&
                count % std::uint64_t(*m_Parameters.TriangleStep) != 0)
                continue;
            if (count % 1024 == 0) {
                steps.Progress(double(m_Source.Consumed), ProgressMode::Position);
                reserve.TopUp(BytesToCome(count));
            }
            if (IsUsable(corners[0].Position, corners[1].Position, corners[2].Position)) Add(corners, info);
        }
    }

    // ---- Which triangles are taken

    enum class Flaw { None, Infinite, RepeatedCorner, Size };

    static Flaw FindFlaw(const GPointDouble& p0, const GPointDouble& p1, const GPointDouble& p2) {
        for (const GPointDouble& p : {p0, p1, p2})
            if (!(std::abs(p.x) <= MostCoordinate && std::abs(p.y) <= MostCoordinate &&
                  std::abs(p.z) <= MostCoordinate))
                return Flaw::Infinite;
        const auto areEqual = [](const GPointDouble& a, const GPointDouble& b) {
            return a.x == b.x && a.y == b.y && a.z == b.z;
        };
        if (areEqual(p0, p1) || areEqual(p1, p2) || areEqual(p2, p0)) return Flaw::RepeatedCorner;
        return std::max((p1 - p0).SquareLength(), (p2 - p0).SquareLength()) > MostCoordinate * MostCoordinate
                   ? Flaw::Size
                   : Flaw::None;
    }

    // Counts those that aren't, and reports the infinite ones.
    bool IsUsable(const GPointDouble& p0, const GPointDouble& p1, const GPointDouble& p2) {
        const Flaw flaw = FindFlaw(p0, p1, p2);
        if (flaw == Flaw::None) return true;
        ++m_Result.Code;
        if (flaw == Flaw::Infinite) m_Report.PrintSuppressed("Triangle has some infinite coordinates", {p0, p1, p2});
        return false;
    }

    // ---- Building at once

    void BuildAtOnce(TriangleSoup& soup) {
        RemoveUnusable(soup);
        if (soup.GetTriangleCount() == 0) return;
        if (m_Source.ValueType >= 0) TakeType();
        const bool forgets = m_Type <= 0;  // values belong to vertices, and solids that touch share them
        auto links = LinkSoup(soup, forgets);
        if (!links) {
            if (const std::vector<std::size_t> needless = FindNeedless(soup, m_Progress); !needless.empty()) {
                Remove(soup, needless);
                links = LinkSoup(soup, forgets);
            }
        }
        ThrowIfStopped(m_Progress);
        if (links) {
            const auto lookForPieces = [&] {  // takes one thread
                m_Result.IsOnePiece = m_Parameters.Flags & Explode && IO::MeshImport::IsOnePiece(*links);
            };
            tbb::parallel_invoke(lookForPieces, [&] { MakeMesh(soup, *links); });
            DressAll(soup);
            m_Result.IsOriented = !links->IsAnyTurned;
        } else {
            m_AreSolids = AreSolidsSideBySide(soup);
            AddOneByOne(soup);
            if (m_AreSolids) SeparateSolids();
            SelectInnerTriangles(Piece());
        }
    }

    // Links each by itself, and gives it vertices of its own.
    void SeparateSolids() {
        const auto hasFreeEdge = [](const Triangle* t) { return std::ranges::count(t->Neighbor, nullptr) > 0; };
        // Those that came one by one are linked as they should.
        if (std::ranges::any_of(Piece().Triangles, hasFreeEdge) || HasLinkRunningOneWay(Piece()))
            RelinkCrowdedEdges(Piece(), /*withFreeEdges=*/true, /*areSolids=*/true);
        if (m_Type > 0) return;  // values belong to vertices
        std::uint32_t made = Details::SeparateFans(Piece(), Details::FanOf::Links);
        if (!m_Cloud) return;
        for (const auto& vertices = Piece().Vertices; made > 0; --made)
            CoreOf(*m_Cloud).AddPointInMemory(vertices[vertices.size() - made]->Position);
    }

    // Mostly there are none or few.
    static std::vector<std::size_t> FindUnusable(const TriangleSoup& soup) {
        return FindAll(soup.GetTriangleCount(), [&](std::size_t t) {
            return FindFlaw(PlaceOf(soup, 3 * t), PlaceOf(soup, 3 * t + 1), PlaceOf(soup, 3 * t + 2)) != Flaw::None;
        });
    }
    void RemoveUnusable(TriangleSoup& soup) {
        const std::vector<std::size_t> unusable = FindUnusable(soup);
        for (const std::size_t t : unusable)
            IsUsable(PlaceOf(soup, 3 * t), PlaceOf(soup, 3 * t + 1), PlaceOf(soup, 3 * t + 2));
        Remove(soup, unusable);
    }
    static GPointDouble PlaceOf(const TriangleSoup& soup, std::size_t corner) {
        return soup.GetPlace(soup.GetPoint(corner));
    }

    static void Remove(TriangleSoup& soup, const std::vector<std::size_t>& triangles) {  // in ascending order
        if (triangles.empty()) return;
        const auto remove = [&](auto& elements, std::size_t ofEach) {  // so many for each triangle
            if (elements.empty()) return;
            std::size_t kept = ofEach * triangles[0];
            for (std::size_t i = 0; i < triangles.size(); ++i) {
                const std::size_t first = ofEach * (triangles[i] + 1);
                const std::size_t end =
                    i + 1 < triangles.size() ? ofEach * triangles[i + 1] : elements.size() / ofEach * ofEach;
                std::copy(elements.begin() + std::ptrdiff_t(first), elements.begin() + std::ptrdiff_t(end),
                          elements.begin() + std::ptrdiff_t(kept));
                kept += end - first;
            }
            elements.resize(kept);
        };
        remove(soup.TextureIndices, 1);
        remove(soup.Images, 1);
        if (soup.Corners.empty()) {
            remove(soup.Points, 3);
            remove(soup.Colours, 3);
            remove(soup.SinglePoints, 3);
        } else {
            remove(soup.Corners, 3);
            if (soup.Corners.empty()) soup = {};
        }
    }

    // The triangles get their memory first, so that vertices and neighbours can point to them before they are made.
    void MakeMesh(const TriangleSoup& soup, const SoupLinks& links) {
        GPolyhedron& mesh = Piece();
        MakeSlotsOnAllCores(mesh.Vertices, links.FirstCorners.size());
        MakeSlotsOnAllCores(mesh.Triangles, links.Neighbors.size() / 3);
        LargeArray<Triangle*> triangles(mesh.Triangles.size());
        ParallelForEach(Indices(triangles), [&](std::size_t i) { triangles[i] = nullptr; });
        ScopeBase ifBrokenOff([&] {  // whoever deletes the mesh needs them all
            for (std::size_t i = 0; i < triangles.size(); ++i)
                if (triangles[i] && !mesh.Triangles[i]) mesh.Triangles.SetElm(i, new (triangles[i]) Triangle);
        });
        ParallelForEach(Indices(triangles), [&](std::size_t i) {
            triangles[i] = static_cast<Triangle*>(Triangle::operator new(sizeof(Triangle)));
        });

        ParallelForEach(Indices(links.FirstCorners), [&](std::size_t i) {
            const std::size_t corner = links.FirstCorners[i], point = soup.GetPoint(corner);
            auto* const v = new MeshVertex(soup.GetPlace(point));
            if (!soup.Colours.empty()) v->Colour = soup.Colours[point];
            v->TriUsing = triangles[corner / 3];
            mesh.Vertices.SetElm(i, v);
        });
        ParallelForEach(Indices(triangles), [&](std::size_t i) {
            auto* const t = new (triangles[i]) Triangle;
            t->Owner = &mesh;
            for (std::size_t k = 0; k < 3; ++k) {
                t->Vertex[k] = mesh.Vertices[links.Vertices[3 * i + k]];
                const std::uint32_t n = links.Neighbors[3 * i + k];
                if (n != SoupLinks::None)
                    t->Neighbor[k] = triangles[n];
                else
                    t->Flags &= std::uint8_t(~Triangle::SelectedFlag);  // as SelectInnerTriangles does
            }
            mesh.Triangles.SetElm(i, t);
        });
        ifBrokenOff.Drop();
        assert(links.IsAnyTurned || IsSoundOrTellsWhy(mesh));
        if (!m_Cloud) return;
        for (const MeshVertex* const v : mesh.Vertices) CoreOf(*m_Cloud).AddPointInMemory(v->Position);
    }

    void DressAll(const TriangleSoup& soup) {
        if (soup.TextureIndices.empty()) return;
        const auto& triangles = Piece().Triangles;
        ParallelForEach(Indices(triangles), [&](std::size_t i) {
            ParsedTriangleInfo info;
            std::ranges::copy(soup.TextureIndices[i], info.TextureIndices);
            Dress(*triangles[i], info);
        });
        for (std::size_t i = 0; i < triangles.size(); ++i)
            if (soup.Images[i]) triangles[i]->Texture = FindTexture(*soup.Images[i]);
    }

    void AddOneByOne(const TriangleSoup& soup) {
        m_VertexCount = soup.Corners.empty() ? 0 : soup.GetPointCount();
        MeshVertex corners[3];
        ParsedTriangleInfo info;
        for (std::size_t t = 0; t < soup.GetTriangleCount(); ++t) {
            for (std::size_t k = 0; k < 3; ++k) {
                const std::size_t point = soup.GetPoint(3 * t + k);
                info.VertexNumbers[k] = std::uint32_t(point);
                corners[k].Position = soup.GetPlace(point);
                if (!soup.Colours.empty()) corners[k].Colour = soup.Colours[point];
            }
            if (!soup.TextureIndices.empty()) {
                std::ranges::copy(soup.TextureIndices[t], info.TextureIndices);
                info.Image = soup.Images[t];
            }
            Add(corners, info);
        }
    }

    // ---- Building one by one

    void Add(MeshVertex (&corners)[3], const ParsedTriangleInfo& info) {
        if (m_Type < 0 && m_Source.ValueType >= 0) TakeType();
        if (!m_IsStarted) Start();
        if (m_IsReducing && Piece().Triangles.size() >= m_Parameters.PieceLength) NextPiece();

        OpenBorder::Number v[3];
        for (int k = 0; k < 3; ++k) v[k] = FindOrAddVertex(corners[k], info.VertexNumbers[k]);
        AddTriangle(v, info);
        if (m_Type > 0 || m_AreSolids) return;  // values belong to vertices, and solids that touch share them
        for (const OpenBorder::Number corner : v) m_Border.ForgetIfClosed(corner);
    }

    void TakeType() {
        m_Type = m_Source.ValueType;
        Piece().SetType(m_Type);
        Piece().SetGradientRange(m_Source.ValueMin, m_Source.ValueMax);
    }

    // With the first triangle it is known what the source holds.
    void Start() {
        m_IsStarted = true;
        m_LastFound = MakeLarge<OpenBorder::Number>(m_VertexCount, OpenBorder::None);
        m_IsReducing = m_MayReduce && m_Type <= 0;
        if (m_IsReducing || m_Parameters.TriangleStep) return;
        ReserveLarge(Piece().Triangles, m_Source.ExpectedTriangles);
        ReserveLarge(Piece().Vertices, m_Source.ExpectedTriangles * 2 / 3);  // half as many, and those on borders
    }

    // For triangles and vertices, after so many were read; 0 when it isn't known.
    std::size_t BytesToCome(std::uint64_t count) const {
        if (m_IsReducing || m_Parameters.TriangleStep || count > m_Source.ExpectedTriangles) return 0;
        return (m_Source.ExpectedTriangles - count) * (sizeof(Triangle) + sizeof(MeshVertex) / 2);
    }

    GPolyhedron& Piece() { return *m_Reduction.Pieces.back(); }

    OpenBorder::Number FindOrAddVertex(MeshVertex& corner, std::uint32_t number) {
        if (m_VertexCount == 0) return AddUnlessKnown(corner, m_Border.Find(corner.Position));
        OpenBorder::Number& last = m_LastFound[number];  // mostly it is still there, and needs no search
        if (!m_Border.IsOpenAt(last, corner.Position)) last = m_Border.Find(corner.Position);
        return last = AddUnlessKnown(corner, last);
    }
    OpenBorder::Number AddUnlessKnown(MeshVertex& corner, OpenBorder::Number known) {
        if (known != OpenBorder::None) {
            Details::ResetDivergentVertexNormal(corner, *m_Border.GetVertex(known), true);
            return known;
        }
        constexpr std::uint32_t Flags = 0xF;  // they aren't the new mesh's
        auto made = std::make_unique<MeshVertex>(corner.Position);
        made->Colour = corner.Colour;
        made->Attrib = (corner.Attrib.Word & ~Flags) | Primitive::VertexAttrib::VertexAttributDefault;
        if (!corner.ExtraData.IsEmpty()) corner.ExtraData.TransferExtraData(made->ExtraData);
        Piece().Vertices.RecordNewElm(made.get());
        MeshVertex* const v = made.release();
        if (m_Cloud) CoreOf(*m_Cloud).AddPointInMemory(v->Position);
        return m_Border.Add(v);
    }

    void AddTriangle(const OpenBorder::Number (&v)[3], const ParsedTriangleInfo& info) {
        auto made = std::make_unique<Triangle>(m_Border.GetVertex(v[0]), m_Border.GetVertex(v[1]),
                                               m_Border.GetVertex(v[2]), &Piece());
        Dress(*made, info);
        Piece().Triangles.RecordNewElm(made.get());
        Triangle* const t = made.release();
        for (int k = 0; k < 3; ++k) {
            const OpenBorder::Number a = v[k], b = v[NextCorner(k)];
            Triangle* const neighbor = m_Border.TakeWaiting(a, b, t);
            if (neighbor) {
                t->Neighbor[k] = neighbor;
                assert(neighbor->GetEdge(t->Vertex[k], t->Vertex[NextCorner(k)]) >= 0);
                neighbor->Neighbor[neighbor->GetEdge(t->Vertex[k], t->Vertex[NextCorner(k)])] = t;
            } else {
                m_Border.Wait(a, b, t);
            }
        }
        if (info.Source && !m_IsReducing) {
            info.Source->Made = t;
            m_Result.TriangleRecords.push_back(info.Source);
        }
    }

    // Textures, and what the source's triangle carried.
    void Dress(Triangle& t, const ParsedTriangleInfo& info) {
        if (info.Source) t.ExtraData = info.Source->ExtraData;
        if (info.Image) t.Texture = FindTexture(*info.Image);
        std::unique_ptr<TriangleUVCoords> coordinates;
        const auto set = [&](int corner, double u, double v) {
            if (!coordinates) coordinates = std::make_unique<TriangleUVCoords>();
            coordinates->SetCoords(static_cast<unsigned short>(corner), {u, v});
        };
        for (int k = 0; k < 3; ++k) {
            const auto i = std::size_t(std::int64_t(info.TextureIndices[k]));  // -1 lies beyond the end
            if (i < m_Source.TextureCoordinates.size())
                set(k, m_Source.TextureCoordinates[i][0], m_Source.TextureCoordinates[i][1]);
        }
        if (coordinates) t.ExtraData.AddExtraData(*coordinates.release());
    }

    // Materials with the same image share a texture. One whose file is missing gives none.
    std::uint16_t FindTexture(const IO::FilePath& image) {
        if (&image == m_LastImage) return m_LastTexture;
        const auto [texture, isNew] = m_Textures.try_emplace(image, NoTexture);
        if (isNew && IO::FileExists(image) && Piece().Textures.size() < NoTexture)
            texture->second = Piece().AddTexture(new Texture::KylTextureStatic(image));
        m_LastImage = &image;
        return m_LastTexture = texture->second;
    }

    // Those whose neighbours are all there, and in the same mesh.
    static void SelectInnerTriangles(const GPolyhedron& mesh) {
        ParallelForEach(MakeBlockedRange(mesh.Triangles), [&mesh](Triangle* t) {
            const bool isInner =
                std::all_of(t->Neighbor, t->Neighbor + 3, [&](const Triangle* n) { return n && n->Owner == &mesh; });
            t->Flags = std::uint8_t((t->Flags & ~Triangle::SelectedFlag) | (isInner ? Triangle::SelectedFlag : 0));
        });
    }

    // ---- Reduction

    void NextPiece() {
        if (m_Reduction.Pieces.size() >= std::min(std::max(Multithread::TBBHelper::GetThreadCount(), 1u), MostPieces))
            ReducePieces(false);
        m_Reduction.Pieces.push_back(std::make_unique<GPolyhedron>());
    }

    // Afterwards there are no pieces. Until all is read, free edges stay as the border knows them.
    void ReducePieces(bool isAllRead) {
        for (const auto& piece : m_Reduction.Pieces) {
            RelinkCrowdedEdges(*piece, isAllRead);
            SelectInnerTriangles(*piece);
        }
        const unsigned flags = m_Parameters.Flags;
        const ReduceInput input{
            .Deviation = *m_Parameters.ReductionDeviation,
            .DeviationDivisor = m_Parameters.DeviationDivisor,
            .SharpEdgeDeviation = m_Parameters.SharpEdgeDeviation,
            .SharpEdgeAngle = m_Parameters.SharpEdgeAngle,
            .CheckInversion = (flags & OrientPieces) != 0,
            .Options = ReduceOptions::UseSelection | (flags & MoveVertices ? ReduceOptions::MoveVertices : 0u) |
                       (flags & RemeshLocally ? ReduceOptions::RemeshLocally : 0u),
            .ProgressBar = m_Progress,
        };
        ReducePoly(input, m_Reduction, m_Result.Mesh, m_Result.Min, m_Result.Max);
    }

    const LoadParameters& m_Parameters;
    MeshLineParser& m_Source;
    MeshReport& m_Report;
    Cloud::GCloud* m_Cloud;
    General::Thermometer* m_Progress = nullptr;

    LoadResult m_Result;
    ReduceTmpData m_Reduction;  // its last piece grows; without reduction that is the only one
    OpenBorder m_Border;
    std::size_t m_VertexCount;                    // of the source's vertex numbers, or 0
    std::vector<OpenBorder::Number> m_LastFound;  // for each of the source's vertex numbers
    int m_Type = -1;                              // the mesh's value type, once the source knows it
    bool m_IsStarted = false, m_MayReduce = false, m_IsReducing = false;
    bool m_AreSolids = false;  // side by side: their triangles may come in any order

    std::unordered_map<IO::FilePath, std::uint16_t> m_Textures;
    const IO::FilePath* m_LastImage = nullptr;
    std::uint16_t m_LastTexture = NoTexture;
};

}  // namespace

LoadResult LoadFacets(const LoadParameters& parameters, MeshLineParser& source, MeshReport& report,
                      General::Thermometer* progress, Cloud::GCloud* cloud) {
    return Loader(parameters, source, report, cloud).Run(progress);
}

LoadResult LoadFacets(const LoadParameters& parameters, const General::KylString& path, void* memory,
                      MeshReport& report, General::Thermometer* progress, Cloud::GCloud* cloud) {
    if (parameters.Format > MeshImportFormat::IndexedTriangles) {
        LoadResult unknown;
        unknown.Status = LoadResult::Status::UnknownFormat;
        return unknown;
    }
    const auto source = MeshLineParser::Open(parameters.Format, IO::FilePath(path), memory, report, progress);
    return LoadFacets(parameters, *source, report, progress, cloud);
}

}  // namespace kyl::Data::Surface::Helper::PolyLoadHelper
