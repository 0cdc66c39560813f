// The iso-lines of GradientLines as the library itself asks for them: what isn't usual stands by name.
#pragma once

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

inline std::unique_ptr<GMultiLine::MultiLineTable> TraceIsoLines(const GPolyhedron& mesh,
                                                                 const InterfaceForGradLines& field,
                                                                 const MeshVertex& reference, const IsoLines& wanted) {
    return GradientLines(mesh, field, reference, wanted.Count, wanted.Step, wanted.MinClosed, wanted.MinOpen,
                         wanted.Mode, wanted.Offset, wanted.Progress, wanted.Accuracy, wanted.Period, wanted.Isolated);
}

}  // namespace kyl::Algo::Section
