#include "kyl/algo/reconstruction/constraint/TrianglesToRemoveForPath.h"

#include <gtest/gtest.h>

#include <deque>
#include <memory>
#include <set>

#include "kyl/data/primitive/tetra/BlocInfoExtrSfr1.h"
#include "kyl/data/primitive/tetra/GContHole.h"
#include "kyl/data/primitive/tetra/GTetFace.h"
#include "kyl/data/surface/volume/GPolyCont.h"

namespace kyl::Algo::Reconstruction {
namespace {

using namespace Data::Primitive;
using Path = TrianglesToRemoveForPath;
using Set = std::multiset<GContTri*>;

Set AsSet(const std::vector<GContTri*>& triangles) { return {triangles.begin(), triangles.end()}; }

// An octahedron, and two faces across its equator that are to replace its upper half.
class TrianglesInTheWay : public testing::Test {
protected:
    TrianglesInTheWay() {
        for (const GPointDouble p : {GPointDouble(1, 0, 0), {0, 1, 0}, {-1, 0, 0}, {0, -1, 0}, {0, 0, 1}, {0, 0, -1}}) {
            TetraVertex* const v = V.emplace_back(new TetraVertex(p));
            v->Hold();
            v->Scratch = &Blocks.emplace_back();
        }
        for (int i = 0; i < 4; ++i) Upper.push_back(Add(V[i], V[(i + 1) % 4], V[4]));
        for (int i = 0; i < 4; ++i) Lower.push_back(Add(V[(i + 1) % 4], V[i], V[5]));
        for (int i = 0; i < 2; ++i) {
            Tetrahedra[i] = std::make_unique<GTetrah>(V[0], V[i + 1], V[i + 2], V[5]);
            Faces[i] = GTetFace(Tetrahedra[i].get(), 0);
        }
    }
    ~TrianglesInTheWay() override {
        for (GContTri* t; (t = Surface.Triangles.RemoveLast());) delete t;
        for (TetraVertex* const v : V) v->LetGo();
    }
    GContTri* Add(TetraVertex* a, TetraVertex* b, TetraVertex* c) {
        for (TetraVertex* const v : {a, b, c}) ++v->ExtractionBlock()->TriangleCount;
        return GContTri::New(Surface, a, b, c);
    }

    std::deque<BlocInfoExtrSfr1> Blocks;
    std::vector<TetraVertex*> V;
    Data::Surface::GPolyCont Surface;
    std::vector<GContTri*> Upper, Lower;
    std::unique_ptr<GTetrah> Tetrahedra[2];
    GTetFace Faces[2];
};

TEST_F(TrianglesInTheWay, AreThoseThatThePathCovers) {
    EXPECT_EQ(AsSet(Path::FindTrianglesToRemove({&Faces[0], &Faces[1]})), AsSet(Upper));
    Path path;
    for (GTetFace& face : Faces) path.AddTriangle(&face);
    EXPECT_EQ(AsSet(path.Get()), AsSet(Upper));
    EXPECT_THROW(path.TreatVertex(V[4]), std::out_of_range);
}

TEST_F(TrianglesInTheWay, AreNoneWithoutNewFaces) {
    EXPECT_TRUE(Path::FindTrianglesToRemove({}).empty());
    Tetrahedra[0]->SetContTri(0, Upper[0]);
    EXPECT_TRUE(Path::FindTrianglesToRemove({&Faces[0]}).empty());
    Tetrahedra[0]->SetContTri(0, nullptr);
}

// Without the third edge on the surface, the fans at its ends run all around them, or into a hole.
TEST_F(TrianglesInTheWay, OfOneFaceLieAtItsEdges) {
    EXPECT_EQ(AsSet(Path::FindTrianglesToRemove({&Faces[0]})), (Set{Upper[0], Upper[1]}));
}

}  // namespace
}  // namespace kyl::Algo::Reconstruction
