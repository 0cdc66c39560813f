// The way back for vertices that move while edges are flipped and split: with all of them in their former places,
// nothing crosses that didn't before. So moves that do harm can be taken back one by one at the end.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "kyl/algo/polish/reorganize/iS3_ReorgInfoTri.h"
#include "kyl/algo/polish/smoothing/EdgeSplitter_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/repair/CrossingSearch_internal.h"
#include "kyl/data/surface/repair/HarmJudge_internal.h"

namespace kyl::Algo::Polish {

class WayBack {
public:
    WayBack(GPolyhedron& mesh, bool withNewTriangles);  // before anything has moved

    const std::vector<GPointDouble>& GetPlaces() const { return m_Places; }  // by the vertices' table indices
    void Add(const std::vector<EdgeSplitter::Origin>& newVertices);
    // Takes moves back where triangles have come to cross or lie on each other. False when new ones still do.
    bool TakeBackHarm(Thermometer* progress);
    FlipChain* GuardFlips();  // of the next pass; null where no other part of the surface is near

private:
    void CopyFormer();
    void Follow(const Triangle& t);
    bool Accept(const std::vector<Triangle*>& flipped);
    Triangle* TwinOf(const Triangle* t) const { return t ? m_Former->Triangles[t->TableIndex] : nullptr; }

    GPolyhedron& m_Mesh;
    std::vector<GPointDouble> m_Places;
    std::optional<GPolyhedron> m_Former;                             // the same triangles between the former places
    std::optional<Data::Surface::Details::CrossingSearch> m_Narrow;  // those of them that are near others
    FlipChain m_Chain;
    std::optional<Data::Surface::Details::HarmJudge> m_Judge;
};

}  // namespace kyl::Algo::Polish
