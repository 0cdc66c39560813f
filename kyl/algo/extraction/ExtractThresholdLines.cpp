// One iso-line of the vertices' values. The threshold goes through a colour word itself, so that it equals the values
// which were rounded from it.
#include "kyl/algo/extraction/ExtractThresholdLines.h"

#include "kyl/algo/section/GradientColVal.h"
#include "kyl/algo/section/GradientLines_internal.h"
#include "kyl/data/line/MergeMultilines.h"
#include "kyl/data/line/ToMultilines.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/math/AccuracyWithin.h"

namespace kyl::Algo::Extraction {

namespace {

using ExitCode = ExtractThresholdLines::ExitCode;

float ChooseThreshold(std::optional<double> wanted, float min, float max, double accuracy) {
    if (!wanted) return (max - min) * 0.5f;
    // Snapping lets a threshold that lies a hair outside the range still meet the vertices at its
    // bound: with 0 to 10, 10.000005 becomes 10. If both bounds are near enough, min wins.
    for (const float bound : {min, max})
        if (std::abs(float(*wanted) - bound) < accuracy) return bound;
    return float(*wanted);
}

Result<ExtractThresholdLines::Output, ExitCode> Run(const ExtractThresholdLines::Input& iParam) {
    DebugTool::Dump().Mesh("ExtractThresholdLines_Mesh", iParam.Mesh);
    if (iParam.Mesh.IsEmpty()) return {{}, ExitCode::EmptyMesh};

    const MeshCore& mesh = CoreOf(iParam.Mesh);
    // Needs the check for an empty mesh above. This one vertex decides how the values of all are
    // read.
    const bool isCompressed = mesh.Vertices[0]->Colour.IsColour();
    float min = 0.0f, max = 1.0f;
    mesh.GetGradientRange(min, max);                                       // they stay if it has none
    const double accuracy = Math::Utility::AccuracyWithin(max - min, {});  // deviations in metres are small
    const float threshold = ChooseThreshold(iParam.Threshold, min, max, accuracy);
    // The tracer takes its threshold as a vertex, so the value is stored in the same encoding as
    // those of the mesh and undergoes the same rounding.
    MeshVertex reference;
    if (isCompressed)
        reference.Colour.SetCompressedValue(threshold, min, max);
    else
        reference.Colour.SetValueFloat(threshold);

    // Points into the mesh. It is handed to the tracer only on request; otherwise it stays empty
    // and the loop at the end adds nothing.
    std::vector<const MeshVertex*> isolated;
    const auto lines = Section::TraceIsoLines(mesh, Section::GradientColVal(isCompressed, min, max), reference,
                                              {.Accuracy = accuracy,
                                               .Isolated = iParam.ReturnThresholdVertices ? &isolated : nullptr,
                                               .Progress = iParam.Thermo});

    ExtractThresholdLines::Output output;
    // Finding no lines is a success with an empty list, so merging is skipped then.
    if (lines && !lines->empty()) {
        auto [merged, code] = Fusion::MergeMultilines::Compute({Data::Conversion::ToMultilines(*lines)});
        if (code != Fusion::MergeMultilines::ExitCode::Success) return {{}, ExitCode::UnexpectedError};
        output.Multilines = std::move(merged.Multilines);
    }
    // Positions are copied, so the output holds no pointers into the mesh.
    for (const MeshVertex* v : isolated) output.ThresholdVertices.push_back(v->Position);
    return {std::move(output), ExitCode::Success};
}

}  // namespace

Result<ExtractThresholdLines::Output, ExitCode> ExtractThresholdLines::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Mesh, iParam.Threshold);
    // UnexpectedError is what the caller gets when Run can't finish, as when the gauge asks for a
    // stop.
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam);
}

}  // namespace kyl::Algo::Extraction
