// A Delaunay tetrahedrization that is slow and obvious: each new point looks at every tetrahedron. For tests of what
// works on tetrahedra, and of faster ways to build them; up to a few hundred points in the cube from 0 to 1.
#pragma once

#include <algorithm>
#include <memory>
#include <random>
#include <vector>

#include "kyl/data/primitive/tetra/GTetFace.h"
#include "kyl/testing/Random.h"

namespace kyl::Testing {

// Builds the tetrahedrization point by point, from one huge tetrahedron around the unit cube.
// Insert takes out the tetrahedra that claim the new point and fills the hole with new ones, from
// its outer faces to the point. Tetrahedra belong to Tetras, while vertices are kept by Hold until
// the destructor lets them go. Insert renumbers the tetrahedra, so a TableIndex of one does not
// outlast the next call.
class SmallVolume {
public:
    using GTetFace = Data::Primitive::GTetFace;
    using GTetNeighb = Data::Primitive::GTetNeighb;
    using GTetrah = Data::Primitive::GTetrah;
    using TetraVertex = Data::Primitive::TetraVertex;

    std::vector<std::unique_ptr<GTetrah>> Tetras;
    std::vector<TetraVertex*> Vertices;  // held; the first four lie far out and are marked as internal

    SmallVolume() {
        // The slanted face lies on x + y + z = 12, as 30 - 9 - 9 = 12. The cube reaches no farther
        // than 3, so it lies well inside.
        for (const auto& [x, y, z] : {std::array{-9., -9., -9.}, {30., -9., -9.}, {-9., 30., -9.}, {-9., -9., 30.}}) {
            NewVertex({x, y, z})->SetAttribInternal(1);
        }
        Tetras.push_back(std::make_unique<GTetrah>(Vertices[0], Vertices[1], Vertices[2], Vertices[3]));
    }
    SmallVolume(unsigned seed, int count) : SmallVolume() {
        Random random(seed);
        std::uniform_real_distribution<double> coordinate(0.0, 1.0);
        for (int i = 0; i < count; ++i) Insert({coordinate(random), coordinate(random), coordinate(random)});
    }
    SmallVolume(const SmallVolume&) = delete;
    SmallVolume& operator=(const SmallVolume&) = delete;
    ~SmallVolume() {
        // Tetrahedra point to vertices, so they go first.
        Tetras.clear();
        for (TetraVertex* v : Vertices) v->LetGo();
    }

    void Insert(const Math::Algebra::GPointDouble& p) {
        TetraVertex* const v = NewVertex(p);
        const auto kept = std::stable_partition(Tetras.begin(), Tetras.end(),
                                                [&](const auto& t) { return !t->IsInside(v->Position, 0); });
        // The cavity keeps the old tetrahedra alive, as the new ones are built from their faces;
        // the erase below drops just the emptied pointers.
        std::vector<std::unique_ptr<GTetrah>> cavity(std::make_move_iterator(kept),
                                                     std::make_move_iterator(Tetras.end()));
        Tetras.erase(kept, Tetras.end());

        const std::size_t firstNew = Tetras.size();
        for (const auto& old : cavity)
            for (int f = 0; f < 4; ++f) {
                const GTetrah* const neighbour = old->Neighbor[f];
                // A face between two tetrahedra of the cavity vanishes. A null neighbour is never
                // in the cavity, so an outermost face gets a new tetrahedron too: the first point
                // turns one into four.
                if (std::any_of(cavity.begin(), cavity.end(), [&](const auto& t) { return t.get() == neighbour; }))
                    continue;
                Tetras.push_back(std::make_unique<GTetrah>());
                Tetras.back()->Init(GTetNeighb(old.get(), f, true), v, true);
            }
        for (std::size_t i = firstNew; i < Tetras.size(); ++i)
            for (std::size_t j = firstNew; j < i; ++j) LinkCommonFace(*Tetras[i], *Tetras[j]);
        for (std::size_t i = 0; i < Tetras.size(); ++i) Tetras[i]->TableIndex = static_cast<std::uint32_t>(i);
    }

private:
    TetraVertex* NewVertex(const Math::Algebra::GPointDouble& p) {
        Vertices.push_back(new TetraVertex(p));
        Vertices.back()->Hold();
        // The far corners take 0 to 3, so the first inserted point gets 4.
        Vertices.back()->TableIndex = static_cast<std::uint32_t>(Vertices.size() - 1);
        return Vertices.back();
    }
    static void LinkCommonFace(GTetrah& a, GTetrah& b) {
        int apartInA = -1, apartInB = -1, apart = 0;
        for (int i = 0; i < 4; ++i) {
            if (b.FindVertexIndex(a.Vertex[i]) == 4) apartInA = i, ++apart;
            if (a.FindVertexIndex(b.Vertex[i]) == 4) apartInB = i;
        }
        // One vertex apart means three shared, hence a common face; the face opposite vertex i has
        // number (i + 1) % 4. For (p, q, r, s) and (q, r, s, t) the odd ones are 0 and 3, so face
        // 1 of a meets face 0 of b.
        if (apart == 1) a.Link((apartInA + 1) % 4, b, (apartInB + 1) % 4);
    }
};

}  // namespace kyl::Testing
