// The iso-lines of GradientLines, and of GradientLinesAtValue, as the library itself asks for them: what isn't usual
// stands by name.
#pragma once

#include "kyl/algo/section/ClosedPieces_internal.h"
#include "kyl/algo/section/GradientLines.h"
#include "kyl/data/primitive/MeshVertex.h"

namespace kyl::Algo::Section {

struct IsoLines {
    int Count = 1;  // of values
    double Step = 0.0;
    int MinClosed = 0, MinOpen = 0;
    ChainingMode Mode = ChainingMode::NoChaining;
    double Offset = 0.0, Accuracy = 0.0, Period = 0.0;
    std::vector<const MeshVertex*>* Isolated = nullptr;
    Thermometer* Progress = nullptr;
};

// In periods: so far from a value, a vertex may still lie on the plane of its lines, but for the rounding of
// coordinates.
constexpr double LargestRounding = 1e-4;

// Those of one value. "Values" holds the field by the TableIndex of vertices. The triangles are given by theirs, in
// ascending order.
std::vector<std::unique_ptr<GMultiLine>> TraceIsoValue(const InterfaceForGradLines& field, const double* values,
                                                       double isoValue, std::vector<std::uint32_t> triangles,
                                                       const IsoLines& wanted, const ClosedPieces& solids);

inline std::unique_ptr<GMultiLine::MultiLineTable> TraceIsoLines(const GPolyhedron& mesh,
                                                                 const InterfaceForGradLines& field,
                                                                 const MeshVertex& reference, const IsoLines& wanted) {
    return GradientLines(mesh, field, reference, wanted.Count, wanted.Step, wanted.MinClosed, wanted.MinOpen,
                         wanted.Mode, wanted.Offset, wanted.Progress, wanted.Accuracy, wanted.Period, wanted.Isolated);
}

}  // namespace kyl::Algo::Section
