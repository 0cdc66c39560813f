// Where a design line is cut, and the sections there. See DesignLine.h.
#pragma once

#include "kyl/algo/designline/DesignLine.h"
#include "kyl/platform/table/TableSimple.h"

namespace kyl::Algo::DesignLine {

// Appends positions along the line: a step apart, or else so many from end to end. With a direction, steps and offsets
// are measured along that instead of along the line. The offsets shorten the range. All pointers may be null.
// Failed: the offsets leave nothing, there is neither a step above the absolute accuracy nor a count, or a plane across
// the direction doesn't meet the line just once. 2: a negative offset leads beyond its end. Earlier positions stay.
int ComputeSectionPositions(Collection::TableSimpleDOf<KylDLSectionPosition>& positions, const GMultiLine& line,
                            const GVector3* direction, const double* step, const unsigned* count,
                            const double* startOffset, const double* endOffset);

// The piece of the mesh's section that passes nearest to the position, with gaps of up to 0.05 bridged. A closed one
// starts at its far side. Fast if the mesh has its search octree.
// SectionFailed: the plane misses the mesh. NotOnSection: no piece comes within 0.1. ChainingFailed, Exception.
int ComputeRawSection(GMultiLine& section, const KylDLSectionPosition& position, const GPolyhedron& mesh);

// The place on a measured section that answers to a nominal position, by the best fit of the two sections. Or Failed.
int ComputeMeasuredSectionPosition(const GMultiLine& nominalSection, const KylDLSectionPosition& nominalPosition,
                                   const GMultiLine& measuredSection, KylDLSectionPosition& measuredPosition);

}  // namespace kyl::Algo::DesignLine
