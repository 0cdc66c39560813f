/*
 * Grows and shrinks small surfaces and checks the links, counts and marks after the changes.
 * Growth owns the vertices with their extraction blocks and plays the part of the extraction,
 * which has to count triangles after GContTri::New. Its Flaw compares what the triangles reach
 * with what the vertices know, and its destructor checks that nothing is left at the vertices. The
 * other tests cover normals, the two orders of vertices, copies of blocks, held vertices, saving
 * and open holes.
 */
#include "kyl/data/primitive/tetra/GContTri.h"

#include <gtest/gtest.h>

#include <deque>
#include <filesystem>
#include <map>
#include <numbers>
#include <set>

#include "kyl/data/line/Multiline.h"
#include "kyl/data/primitive/tetra/BlocInfoExtrSfr1.h"
#include "kyl/data/primitive/tetra/GContHole.h"
#include "kyl/data/primitive/tetra/StlComparExtrSfr1_internal.h"
#include "kyl/data/surface/volume/GPolyCont.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/TempFolder.h"

namespace kyl::Data::Primitive {
namespace {

// Vertices as surface extraction has them, and a surface on them.
class Growth {
public:
    std::vector<TetraVertex*> Vertices;
    // A deque, because the vertices' Scratch and the references in the tests point to its
    // elements, and emplace_back must not move them.
    std::deque<BlocInfoExtrSfr1> Blocks;
    Surface::GPolyCont Surface;

    ~Growth() {
        // Plain deletion instead of RemoveTriangle: each triangle cuts its twins loose and deletes
        // the hole elements beside it, so the rings vanish piece by piece.
        for (GContTri* t; (t = Surface.Triangles.RemoveLast());) delete t;
        for (TetraVertex* v : Vertices) {
            // The one holder left is Add; a higher number means that an edge or a hole element
            // outlived the surface.
            EXPECT_EQ(v->HolderCount, 1u);
            EXPECT_EQ(v->ExtractionBlock()->HoleCount, 0);
            EXPECT_EQ(v->ExtractionBlock()->TriangleCount, 0);
            EXPECT_EQ(v->ExtractionBlock()->Edge, nullptr);
            v->LetGo();
        }
    }
    // Vertices and Blocks grow together, so Blocks[i] belongs to Vertices[i].
    TetraVertex* Add(const GPointDouble& p) {
        Vertices.push_back(new TetraVertex(p));
        Vertices.back()->Hold();
        Vertices.back()->Scratch = &Blocks.emplace_back();
        return Vertices.back();
    }
    GContTri* Insert(int a, int b, int c) {
        GContTri* const t =
            GContTri::New(Surface, Vertices[std::size_t(a)], Vertices[std::size_t(b)], Vertices[std::size_t(c)]);
        // New leaves TriangleCount as it was, both when it succeeds and when it returns null,
        // while the destructor of a placed triangle lowers it. Without this step the counts would
        // go negative.
        if (t)
            for (unsigned i = 0; i < 3; ++i) ++t->GetVertex(i)->ExtractionBlock()->TriangleCount;
        return t;
    }

    // What must hold for every surface; empty when it does.
    std::string Flaw() {
        // Filled from the triangles and the holes beside them alone, as an account independent of
        // the blocks, which are compared with it at the end.
        std::map<const TetraVertex*, std::set<const GEdge*>> edges;
        std::map<const TetraVertex*, int> holeCounts, triangleCounts;
        std::set<const GEdge*> inHoles;
        for (GContTri* t : Surface.Triangles)
            for (unsigned i = 0; i < 3; ++i) {
                const GEdge* const e = t->GetElm(i);
                if (!e->Twin || e->Twin->Twin != e) return "no twin";
                // The twin has to start where e ends and end where e starts.
                if (e->Twin->Vertex != e->Next()->Vertex || e->Twin->Next()->Vertex != e->Vertex)
                    return "twins along different edges";
                edges[e->Vertex].insert(e);
                ++triangleCounts[e->Vertex];
                // A hole is walked from the first triangle edge found beside it; its other edges
                // find their twins in inHoles already.
                if (e->Twin->IsTriangleEdge() || inHoles.count(e->Twin)) continue;
                const GContHole hole(static_cast<GContElmChn*>(e->Twin));
                // The number was counted just now, so a failure here comes from the links or a
                // vertex's edge.
                if (hole.BadIntegrity()) return "bad hole";
                const GEdge* element = hole.GetFirst();
                for (int k = 0; k < hole.GetNumber(); ++k, element = element->Next()) {
                    if (!inHoles.insert(element).second) return "holes overlap";
                    edges[element->Vertex].insert(element);
                    ++holeCounts[element->Vertex];
                }
            }
        for (const TetraVertex* v : Vertices) {
            int holeCount = 0;
            const GEdge* const entry = TetraVertex::GetEdge(v, holeCount);
            // Vertices without any edge get a zero from the map's operator[], and are checked like
            // the others.
            if (holeCount != holeCounts[v]) return "wrong number of hole elements";
            if (v->ExtractionBlock()->TriangleCount != triangleCounts[v]) return "wrong number of triangles";
            // The vertex must know an edge exactly when some edge starts there.
            if (!entry != edges[v].empty()) return "wrong edge of a vertex";
            if (!entry) continue;
            // A vertex on a hole has to point to a hole element, since GetChainElm and IsOnBorder
            // start from that edge.
            if (entry->IsHoleEdge() != (holeCount > 0)) return "edge of the wrong kind";
            std::set<const GEdge*> met;
            entry->TurnAround([&](const GEdge& e) { met.insert(&e); });
            // One round from the entry has to meet every edge, also where several fans touch at
            // the vertex.
            if (met != edges[v]) return "edges out of reach";
        }
        return "";
    }
};

// A torus of 2 * m * n triangles.
struct Torus : Growth {
    std::vector<std::array<int, 3>> Faces;
    // Vertex (i, j) has the index i * n + j, and both directions wrap around. With m = 5 and n =
    // 4, the last step has a = 19, b = 3, c = 16 and d = 0.
    Torus(int m, int n) {
        const auto angle = [](int i, int count) { return 2.0 * std::numbers::pi * i / count; };
        for (int i = 0; i < m; ++i)
            for (int j = 0; j < n; ++j) {
                const double r = 3.0 + std::cos(angle(j, n));
                Add({r * std::cos(angle(i, m)), r * std::sin(angle(i, m)), std::sin(angle(j, n))});
                const int a = i * n + j, b = (i + 1) % m * n + j, c = i * n + (j + 1) % n,
                          d = (i + 1) % m * n + (j + 1) % n;
                Faces.push_back({a, b, c});
                // Runs from c to b where the first triangle runs from b to c, so that the two can
                // be twins.
                Faces.push_back({d, c, b});
            }
    }
};

// A surface without branches grows in any order, through islands, bridges and islands that touch at a vertex.
TEST(GContTri, SurfaceGrowsAndShrinksInAnyOrder) {
    // Indexed by the number of the triangle's edges that lie on holes, from 0 to 3.
    constexpr int results[] = {3, 1, 0, -3};
    for (unsigned seed = 1; seed <= 20; ++seed) {
        SCOPED_TRACE(seed);
        Testing::Random random(seed);
        Torus torus(5, 4);
        // Null stands for a face that is not on the surface.
        std::vector<GContTri*> placed(torus.Faces.size());
        const auto toggle = [&](std::size_t i) {
            GContTri*& t = placed[i];
            if (!t) {
                t = torus.Insert(torus.Faces[i][0], torus.Faces[i][1], torus.Faces[i][2]);
                ASSERT_TRUE(t);
                ASSERT_EQ(torus.Surface.Triangles.GetElm(t->TableIndex), t);
            } else {
                int onHoles = 0;
                // Has to be counted before the removal, which deletes the triangle.
                for (unsigned k = 0; k < 3; ++k) onHoles += t->GetElm(k)->Twin->IsHoleEdge();
                ASSERT_EQ(GContHole::RemoveTriangle(t, torus.Surface), results[onHoles]);
                t = nullptr;
            }
            ASSERT_EQ(torus.Flaw(), "");
        };
        // An ASSERT in the lambda leaves just the lambda; the macro passes the failure on and ends
        // the test. 300 steps on 40 faces turn each one over between seven and eight times on
        // average.
        for (int step = 0; step < 300; ++step) ASSERT_NO_FATAL_FAILURE(toggle(random() % placed.size()));
        for (std::size_t i = 0; i < placed.size(); ++i)
            if (!placed[i]) {
                ASSERT_NO_FATAL_FAILURE(toggle(i));
            }
        // The full torus is closed: HoleCount is 0 and Edge is set, which means inside and not on
        // the border.
        for (const TetraVertex* v : torus.Vertices) {
            EXPECT_TRUE(v->ExtractionBlock()->IsInsideMesh());
            EXPECT_FALSE(v->ExtractionBlock()->IsOnBorder());
        }
        // Even faces border on odd ones only. Removing them leaves 20 triangles that touch just at
        // their corners, three at each vertex, for the destructor to clear.
        for (std::size_t i = 0; i < placed.size(); i += 2) ASSERT_NO_FATAL_FAILURE(toggle(i));
    }
}

TEST(GContTri, FirstTrianglesAndTheirHole) {
    Growth growth;
    for (const GPointDouble& p : {GPointDouble(0, 0, 0), {1, 0, 0}, {0, 1, 0}, {1, 1, 0}, {5, 5, 0}}) growth.Add(p);
    GContTri* const first = growth.Insert(0, 1, 2);
    const BlocInfoExtrSfr1& block = growth.Blocks[1];
    EXPECT_EQ(block.HoleCount, 1);
    EXPECT_EQ(block.GetChainElm(), block.Edge);
    // The limit of 9 lies above the size of the ring, so the whole ring is counted.
    EXPECT_EQ(block.GetChainElm()->GetSize(9), 3u);
    EXPECT_TRUE(block.IsOnBorder());

    // Runs 3, 2, 1, so its edge 1 goes from vertex 2 to vertex 1, against edge 1 of the first
    // triangle.
    GContTri* const second = growth.Insert(3, 2, 1);
    EXPECT_EQ(first->GetElm(1)->Twin, second->GetElm(1));
    // Two rings of three elements lose the two along the shared edge: 3 + 3 - 2 = 4.
    EXPECT_EQ(block.GetChainElm()->GetSize(9), 4u);
    EXPECT_EQ(block.GetChainElm()->GetSize(2), 2u);
    const auto edge = [&](std::size_t a, std::size_t b) {
        return GContHole::FindEdgeConnectingVertices(growth.Vertices[a], growth.Vertices[b]);
    };
    EXPECT_EQ(edge(1, 2), first->GetElm(1));
    EXPECT_EQ(edge(0, 3), nullptr);
    // Vertex 4 is on no triangle, so the search has no edge to start from.
    EXPECT_EQ(edge(4, 0), nullptr);
    // Three edges start at vertex 1: to 2 with squared length 2, to 3 with 1, and the hole element
    // to 0 with 1. That makes 4 / 3.
    EXPECT_DOUBLE_EQ(edge(1, 2)->GetAverageLength(), 4.0 / 3.0);
    // Both triangles have a right angle and a longest side of squared length 2, so the squared
    // radius is 2 / 4.
    EXPECT_DOUBLE_EQ(edge(1, 2)->GetAverageRadius(), 0.5);

    const GContHole hole(block.GetChainElm());
    EXPECT_EQ(hole.GetNumber(), 4);
    EXPECT_EQ(hole.BadIntegrity(), 0);
    // Keeps just the number of points, one for each element; the ring is drawn without repeating
    // its first vertex.
    struct : DebugTool::DumpEmpty {
        void Multiline(const std::string&, const Line::Multiline& line) override { Count = line.GetPointCount(); }
        unsigned Count = 0;
    } tool;
    hole.Dump(tool, "hole", {});
    EXPECT_EQ(tool.Count, 4u);
    // Two of its edges lie on the hole and the third on the first triangle, which gives 0. The
    // first triangle then stands alone, which gives -3.
    EXPECT_EQ(GContHole::RemoveTriangle(second, growth.Surface), 0);
    EXPECT_EQ(GContHole(block.GetChainElm()).GetNumber(), 3);
    EXPECT_EQ(GContHole::RemoveTriangle(first, growth.Surface), -3);
    EXPECT_EQ(growth.Flaw(), "");
}

TEST(GContTri, FanDoesNotCloseWhileOthersMeetItsVertex) {
    Growth growth;
    growth.Add({0, 0, 0});
    // Three vertices at height 0 and three at height 1, for two separate fans around vertex 0.
    for (int i = 0; i < 6; ++i) growth.Add({std::cos(2.0 * i), std::sin(2.0 * i), double(i / 3)});
    for (const auto& [a, b] : {std::array{1, 2}, {2, 3}, {4, 5}, {5, 6}}) ASSERT_TRUE(growth.Insert(0, a, b));
    for (const auto& [a, b] : {std::array{3, 1}, {6, 4}}) {
        // The triangle would close one fan. FindAdjacentEdges then finds A and B on the same fan
        // and no C, and New gives up before it changes any link.
        EXPECT_EQ(growth.Insert(0, a, b), nullptr);
        EXPECT_EQ(growth.Flaw(), "");
    }
    // Index 3 goes before index 2, so that the other triangle of the upper fan keeps its place in
    // the table.
    EXPECT_EQ(GContHole::RemoveTriangle(growth.Surface.Triangles[3], growth.Surface), 0);
    EXPECT_EQ(GContHole::RemoveTriangle(growth.Surface.Triangles[2], growth.Surface), -3);
    // With one fan left at vertex 0, HoleCount is 1, nothing has to be reordered, and the fan may
    // close.
    EXPECT_TRUE(growth.Insert(0, 3, 1));
    EXPECT_EQ(growth.Flaw(), "");
}

TEST(GContTri, RemovalRestoresVerticesAndTetrahedra) {
    struct Recorder : Surface::ContourObserver {
        std::string& calls;
        explicit Recorder(std::string& text) : calls(text) {}
        // Notes the table index, which shows that Removing comes while the triangle still has its
        // place.
        void Inserted(GContTri& t) override { calls += "+" + std::to_string(t.TableIndex); }
        void Removing(GContTri& t) override { calls += "-" + std::to_string(t.TableIndex); }
    };
    // Declared before growth, whose observer refers to it, and so destroyed after it.
    std::string calls;
    Growth growth;
    growth.Surface.Observer = std::make_unique<Recorder>(calls);
    for (const GPointDouble& p : {GPointDouble(0, 0, 0), {2, 0, 0}, {0, 2, 0}, {0, 0, 2}}) growth.Add(p);
    auto* const v = growth.Vertices.data();
    {
        // Ends with this block, before growth counts the holders of the vertices.
        const auto made = std::make_unique<GTetrah>(v[0], v[1], v[2], v[3]);
        GTetrah& tetra = *made;
        GContTri* triangles[2];
        for (int f : {0, 1}) {
            GContTri* const t = triangles[f] = GContTri::New(GTetFace(&tetra, f), growth.Surface);
            ASSERT_TRUE(t);
            EXPECT_EQ(t->GetFace(), GTetFace(&tetra, f));
            tetra.SetContTri(f, t);
            tetra.Info[f].Set(GTetInfo::Covered);
            // One face has two sides of length 2 at a right angle, so its radius is half of
            // sqrt(8). The other has three sides of sqrt(8), which gives sqrt(8) / sqrt(3).
            const double radius = f == 0 ? std::sqrt(2.0) : std::sqrt(8.0 / 3.0);
            for (unsigned i = 0; i < 3; ++i) {
                BlocInfoExtrSfr1& block = *t->GetVertex(i)->ExtractionBlock();
                // Uses the count without the new triangle, so the count goes up afterwards. At
                // vertex 1 the mean goes from 1.414 to (1.414 + 1.633) / 2 = 1.524.
                block.MeanRadius = (block.MeanRadius * block.TriangleCount + radius) / (block.TriangleCount + 1);
                ++block.TriangleCount;
                block.GetAround().SolidAngle.Insert(tetra.GetNormal(f));
            }
        }
        const BlocInfoExtrSfr1& shared = growth.Blocks[1];
        EXPECT_EQ(shared.Around->SolidAngle.GetCount(), 2u);
        EXPECT_EQ(std::make_unique<GTetrah>(tetra)->GetContTri(1), triangles[1]);
        GContHole::RemoveTriangle(triangles[1], growth.Surface);
        EXPECT_EQ(shared.Around->SolidAngle.GetCount(), 1u);
        // Removal takes the radius out of the mean again: (1.524 * 2 - 1.633) / 1 = 1.414.
        EXPECT_NEAR(shared.MeanRadius, std::sqrt(2.0), 1e-12);
        EXPECT_EQ(shared.TriangleCount, 1);
        EXPECT_EQ(tetra.GetContTri(1), nullptr);
        EXPECT_FALSE(tetra.Info[1].Has(GTetInfo::Covered));
        // Just the marks of the removed triangle's face are cleared.
        EXPECT_TRUE(tetra.Info[0].Has(GTetInfo::Covered));
        GContHole::RemoveTriangle(triangles[0], growth.Surface);
        EXPECT_EQ(GTetrah(tetra).GetContTri(0), nullptr) << "a local copy may not bear any";
    }
    EXPECT_EQ(calls, "+0+1-1-0");
}

TEST(TetraVertex, AccumulatesNormals) {
    const GVector3 up(0, 0, 1);
    TetraVertex free(1, 2, 3), scanned(1, 2, 3, &up);
    EXPECT_FALSE(free.IsScanningDirectionSet());
    EXPECT_TRUE(scanned.IsScanningDirectionSet());
    for (TetraVertex* v : {&free, &scanned}) {
        v->UpdateNormal(up);
        v->UpdateNormal(-up);
    }
    // The opposite normal was turned around before it was added. With a scanning direction the
    // normal stays as given.
    EXPECT_TRUE(free.AccumulatedNormal.equals(2.0 * up));
    EXPECT_TRUE(scanned.AccumulatedNormal.equals(up));
    const TetraVertex copy(scanned);
    EXPECT_TRUE(copy.AccumulatedNormal.equals(up));
    EXPECT_TRUE(copy.IsScanningDirectionSet());

    // An arbitrary value, to show that GetEdge leaves the count alone for a null vertex and for
    // one that got no block.
    int count = 17;
    EXPECT_EQ(TetraVertex::GetEdge(nullptr, count), nullptr);
    EXPECT_EQ(TetraVertex::GetEdge(&free, count), nullptr);
    EXPECT_EQ(count, 17);
}

TEST(BlocInfoExtrSfr1, OrdersVertices) {
    struct Row {
        double squareRadius, normalStrength, fanQuality, x;
    };
    const auto isBefore = [](const Row& a, const Row& b, bool asSeeds) {
        GTetrah tetras[2];
        BlocInfoExtrSfr1 blocks[2];
        TetraVertex vertices[2];
        for (int i = 0; i < 2; ++i) {
            const Row& row = i == 0 ? a : b;
            tetras[i].SquareRadius = row.squareRadius;
            blocks[i].Tetrah = &tetras[i];
            blocks[i].NormalStrength = row.normalStrength;
            blocks[i].FanQuality = row.fanQuality;
            vertices[i].Scratch = &blocks[i];
            vertices[i].Position.x = row.x;
            // The last resort of StlComparExtrSfr1, when all else is equal.
            vertices[i].TableIndex = static_cast<std::uint32_t>(i);
        }
        return asSeeds ? BlocInfoExtrSfr1::Compare(&vertices[0], &vertices[1], 1.0, GPointDouble(1, 0, 0))
                       : StlComparExtrSfr1()(&vertices[0], &vertices[1]);
    };
    // In each row the loser is better in something that ranks lower. In the first, 0.9 is within
    // the threshold of 1.0 and 1.1 is not, which outweighs the strength of 9. In the third, 3 and
    // 3.000001 count as equal, and the squared distances 0.25 and 1 decide.
    const struct {
        const char* name;
        bool asSeeds;
        Row first, second;
    } cases[] = {
        {"smaller sphere", true, {0.9, 0, 0, 0}, {1.1, 9, 0, 1}},
        {"stronger normal", true, {0.9, 3, 0, 0}, {0.5, 2, 0, 1}},
        {"nearer to the point", true, {2, 3, 0, 0.5}, {3, 3.000001, 0, 2}},
        {"smaller coordinate", true, {2, 3, 0, 0}, {3, 3, 0, 2}},
        {"better fan", false, {0, 0, 0.5, 1}, {0, 0, 0.4, 0}},
        {"smaller x", false, {0, 0, 0.5, 1}, {0, 0, 0.5, 2}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        EXPECT_TRUE(isBefore(c.first, c.second, c.asSeeds));
        // Asked the other way round as well, since an order that says yes to both is no use for
        // sorting.
        EXPECT_FALSE(isBefore(c.second, c.first, c.asSeeds));
    }
    EXPECT_TRUE(isBefore({0, 0, 1, 1}, {0, 0, 1, 1}, false)) << "equal but for the index";
}

TEST(BlocInfoExtrSfr1, CopiesOwnTheirFaces) {
    GTetrah tetra(GPointDouble(0, 0, 0), GPointDouble(1, 0, 0), GPointDouble(0, 1, 0), GPointDouble(0, 0, 1));
    BlocInfoExtrSfr1 source, assigned;
    source.GetAround().Faces.push_back(std::make_unique<GTetFace>(&tetra, 2));
    // A negative count makes IsInsideMesh true; otherwise ClearForNextExtraction would keep the
    // surroundings.
    source.HoleCount = -1;
    source.GetAround().SolidAngle.Insert({0, 0, 1});
    assigned = source;
    // The copy constructor starts empty, unlike the assignment above.
    EXPECT_FALSE(BlocInfoExtrSfr1(source).HasFacesAround());
    source.ClearForNextExtraction();
    EXPECT_FALSE(source.Around);
    // The source has dropped its faces by now, so these must be copies.
    ASSERT_TRUE(assigned.HasFacesAround());
    EXPECT_EQ(*assigned.Around->Faces[0], GTetFace(&tetra, 2));
}

TEST(GEdge, AssignmentHoldsTheNewVertex) {
    Growth growth;
    TetraVertex *const a = growth.Add({0, 0, 0}), *const b = growth.Add({1, 0, 0});
    GEdge edge(a, nullptr);
    // The temporary edge holds b as well and lets go at the end of the statement. What remains is
    // one hold by Add and one by edge, while a is back to the hold by Add.
    edge = GEdge(b, nullptr);
    EXPECT_EQ(a->HolderCount, 1u);
    EXPECT_EQ(b->HolderCount, 2u);
}

TEST(GContTri, SavedAsAMesh) {
    GTetrah tetrahedron(GPointDouble(0, 0, 0), GPointDouble(2, 0, 0), GPointDouble(0, 3, 0), GPointDouble(0, 0, 1));
    const auto bottom = std::make_unique<GContTri>(tetrahedron.Vertex[0], tetrahedron.Vertex[1], tetrahedron.Vertex[2]);
    // SaveToFile takes the face from Tetrah and Face, not from the corners, so a triangle made
    // from vertices needs this first.
    bottom->Tetrah = &tetrahedron;
    const Testing::TempFolder folder;
    const std::string path = folder / "bottom.msd";
    GContTri::SaveToFile({bottom.get()}, path);
    // The points alone need this much; the content isn't read back.
    EXPECT_GT(std::filesystem::file_size(path), 3 * sizeof(GPointDouble));
}

// As a stop leaves it.
TEST(GContElmChn, EitherEndOfAnOpenHoleMayGoFirst) {
    for (const bool isFirstGone : {false, true}) {
        Growth growth;
        TetraVertex* const v = growth.Add({0, 0, 0});
        auto first = std::make_unique<GContElmChn>(v), second = std::make_unique<GContElmChn>(v);
        // Sets just the two links between the elements. The outer ones still point to the elements
        // themselves, so the hole stays open at both ends.
        first->PutBefore(*second);
        (isFirstGone ? first : second).reset();
        const GContElmChn& left = isFirstGone ? *second : *first;
        // Whichever end goes first, its destructor must leave the other as a ring of one, without
        // a link to the deleted element.
        EXPECT_EQ(left.Next(), &left);
        EXPECT_EQ(left.Prev(), &left);
    }
}

}  // namespace
}  // namespace kyl::Data::Primitive
