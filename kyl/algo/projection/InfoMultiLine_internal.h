// Which of the chords of a segment is the nearest one, at each position along it: the lower envelope of their
// distances.
#pragma once

#include <map>
#include <vector>

#include "kyl/algo/projection/SweptSegment_internal.h"

namespace kyl::Algo::Projection::Details {

// Narrower gaps between projections are cracks of the mesh, not holes.
inline double SnapDistance() { return 10.0 * Math::Utility::s_AbsoluteAccuracy; }

class InfoMultiLine {
public:
    // The chords are borrowed. Of two at the same distance, the earlier one wins.
    InfoMultiLine(const SweptSegment& segment, const std::vector<Chord>& chords);

    struct Interval {
        double From, To;
        const Chord* Owner;  // null: nothing is projected there
    };
    // In order, at least one. Cracks are left out, and so is what is seen through them.
    std::vector<Interval> GetIntervals() const;

private:
    using Owners = std::map<double, const Chord*>;  // each from its position up to the next

    void UpdateInfoMultiLine(const Chord& chord);
    void InsertInInfoMultiLine(const Chord& chord, const Interval& shared);
    void SetOwner(double from, double to, const Chord& chord);

    SweptSegment m_Segment;
    Owners m_Owners;
};

}  // namespace kyl::Algo::Projection::Details
