// Which of the chords of a segment is the nearest one, at each position along it: the lower envelope of their
// distances. So a polyline that is projected on several layers of a surface finds the one next to it.
//
//     const SweptSegment segment(a, b, direction);
//     const std::vector<Chord> chords = TrianglesInView(triangles, direction).ChordsOf(a, b, false);
//     InfoMultiLine nearest(segment);
//     for (const Chord& chord : chords) nearest.UpdateInfoMultiLine(chord);
//     for (const auto& [from, to, owner] : nearest.GetIntervals()) ...
#pragma once

#include <map>
#include <vector>

#include "kyl/algo/projection/SweptSegment.h"

namespace kyl::Algo::Projection::Details {

// Narrower gaps between projections are cracks of the mesh, not holes.
inline double SnapDistance() { return 10.0 * Math::Utility::s_AbsoluteAccuracy; }

class InfoMultiLine {
public:
    // Chords are borrowed. Of two at the same distance, the earlier one wins.
    explicit InfoMultiLine(const SweptSegment& segment, const std::vector<Chord>& chords = {});
    void UpdateInfoMultiLine(const Chord& chord);
    // The same for one interval only: the one that goes on from a position which the chord and the segment share. The
    // result is where the chord or that interval ends, whichever comes first.
    double InsertInInfoMultiLine(const Chord& chord, double from);

    struct Interval {
        double From, To;
        const Chord* Owner;  // null: nothing is projected there
    };
    // In order, at least one. Cracks are left out, and so is what is seen through them.
    std::vector<Interval> GetIntervals() const;

private:
    using Owners = std::map<double, const Chord*>;  // each from its position up to the next

    void SetOwner(double from, double to, const Chord& chord);

    SweptSegment m_Segment;
    Owners m_Owners;
};

}  // namespace kyl::Algo::Projection::Details
