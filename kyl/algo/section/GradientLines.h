// The iso-lines of a field over a whole mesh, for a family of equally spaced values: the engine of all mesh sections.
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "kyl/algo/section/ChainingMode.h"
#include "kyl/algo/section/InterfaceForGradLines.h"
#include "kyl/data/line/GMultiLine.h"

namespace kyl::Algo::Section {

// The values are the field's at the reference, which is no vertex of the mesh, plus k times the step, for k from 0 to
// below the count. A negative count stands for all k, of either sign; a step of 0 for the reference alone. Of these,
// the first 100,000 within the range of the field are traced; with a period the range isn't asked, and the count must
// be given. An accuracy of 0 is the absolute accuracy. For the other arguments see GradientLinesAtValue.h.
//
// The polylines come in the order of their values, each aligned with the one before (GMultiLine::AlignWithReference).
// They have a point on each edge that they cross, and take as long as they have points: where thousands of slivers
// meet, that is far more than the shape needs. "isolated", which may be null, receives the vertices that touch a value
// and lie on no polyline. The result is null when the field is constant, or no value lies in its range.
//
// The mesh is only read, so calls may run side by side. A requested stop, like any failure, comes as an exception.
std::unique_ptr<GMultiLine::MultiLineTable> GradientLines(const GPolyhedron& mesh, const InterfaceForGradLines& field,
                                                          const MeshVertex& reference, int count, double step,
                                                          int minClosed, int minOpen, ChainingMode mode, double offset,
                                                          Thermometer* progress, double accuracy, double period,
                                                          std::vector<const MeshVertex*>* isolated);

struct IsoValues {
    double First = 0.0;
    double Step = 1.0;
    int Count = 0;

    double operator[](std::size_t i) const { return First + double(i) * Step; }
};

// Those that GradientLines traces for a field from min to max, where the accuracy widens the range; nothing for none.
std::optional<IsoValues> GradientIsoValues(double min, double max, double reference, int count, double step,
                                           double accuracy, double period);

}  // namespace kyl::Algo::Section
