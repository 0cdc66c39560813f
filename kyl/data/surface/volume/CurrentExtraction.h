// The faces of a tetrahedrization that could carry the surface on around one vertex, the centre.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "kyl/data/primitive/tetra/GTetFace.h"
#include "kyl/platform/Span.h"

namespace kyl::Algo::Reconstruction::FindSurface {

class CurrentExtraction {
public:
    using GTetFace = Data::Primitive::GTetFace;
    using TetraVertex = Data::Primitive::TetraVertex;

    std::vector<std::unique_ptr<GTetFace>> faces;  // all candidates; corner 0 is the centre
    std::vector<TetraVertex*> vertices;            // their other corners, each once
    // Where the centre lies on the border of the surface: the triangles of the surface on both sides of the gap, which
    // stand among the faces too. The fan that fills the gap leads from the outgoing to the incoming one.
    GTetFace* incomingFace = nullptr;
    GTetFace* outgoingFace = nullptr;
    bool checksCircles = true;  // a fan takes no face that has one of the vertices in its circle

    CurrentExtraction();
    CurrentExtraction(CurrentExtraction&&) noexcept = default;
    CurrentExtraction& operator=(CurrentExtraction&&) noexcept = default;

    GTetFace* AddFace(std::unique_ptr<GTetFace> face);
    // The candidates whose edge from corner 0 to 1 or from 2 to 0 runs from b to a, one of which is the centre. Those
    // with the largest Value come first. Valid until a face is added.
    Collection::Span<GTetFace* const> GetFaces(const TetraVertex* a, const TetraVertex* b) const;
    void SortFaces() { m_IsSorted = false; }  // after values have changed
    void Clear();                             // GetFaces finds nothing any more; the rest stays

private:
    struct FiledFace {
        std::uint32_t Edge;     // twice the position of the corner that isn't the centre, and 1 more if it is corner 2
        std::uint32_t Arrival;  // decides between equal values
        GTetFace* Face;
    };
    void SortIfNeeded() const;

    const TetraVertex* m_Centre = nullptr;
    mutable std::vector<FiledFace> m_Filed;      // sorted by edge on the first question
    mutable std::vector<GTetFace*> m_FacesOnly;  // the same order
    mutable bool m_IsSorted = true;
};

}  // namespace kyl::Algo::Reconstruction::FindSurface
