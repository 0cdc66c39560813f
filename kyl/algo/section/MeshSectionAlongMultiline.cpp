// The front of SectionsAlongCurve for meshes.
#include "kyl/algo/section/MeshSectionAlongMultiline.h"

#include "kyl/algo/section/SectionsAlongCurve.h"
#include "kyl/data/line/MultilineTables.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/foundation/Algorithm.h"

namespace kyl::Algo::Section {

namespace {

using Output = MeshSectionAlongMultiline::Output;
using ExitCode = MeshSectionAlongMultiline::ExitCode;

// The four other errors that SectionsAlongCurve can give, such as InvalidSectionInput or
// TangentFailed, end up in SectionFailed. Run below finds a bad limit or a polyline without a
// segment by itself, before any plane is placed.
ExitCode ExitCodeOf(ComputeSectionError error) {
    switch (error) {
        case ComputeSectionError::SectionOk:
            return ExitCode::Success;
        case ComputeSectionError::DistanceBeyondCurve:
            return ExitCode::InvalidDistances;
        case ComputeSectionError::InvalidLimit:
            return ExitCode::InvalidLimit;
        case ComputeSectionError::InvalidMultiline:
            return ExitCode::InvalidMultiline;
        default:
            return ExitCode::SectionFailed;
    }
}

void DescribePlanes(const SectionsAlongCurve& sections, Output& output) {
    SectionsAlongCurve::LineTable pieces;
    for (std::size_t i = 0; i < sections.Planes.size(); ++i) {
        const PlanarSection& plane = sections.GetPlane(i);
        output.PlaneOrigins.push_back(plane.Point);
        output.PlaneNormals.push_back(Multiline{plane.Point, plane.Point + plane.Normal.Normalized()});
        // A piece of fewer than 2 points is not added, so CurvePieces is not bound to have one
        // entry for each plane, while origins and normals do.
        sections.ExportPolyPieces(&pieces, i);
    }
    output.CurvePieces = Data::Line::ToMultilineVector(pieces);
}

Result<Output, ExitCode> Run(const MeshSectionAlongMultiline::Input& iParam) {
    DebugTool::Dump().Mesh("MeshSectionAlongMultiline_Mesh", iParam.Mesh);
    DebugTool::Dump().Multiline("MeshSectionAlongMultiline_Mutliline", iParam.Multiline);
    if (iParam.Mesh.IsEmpty()) return {{}, ExitCode::EmptyMesh};
    if (iParam.Multiline.GetPointCount() < 2) return {{}, ExitCode::InvalidMultiline};
    if (iParam.Distances.empty()) return {{}, ExitCode::InvalidDistances};
    // Written as "not above 0" so that a NaN limit is refused too.
    if (iParam.Limit && !(*iParam.Limit > 0.0)) return {{}, ExitCode::InvalidLimit};

    SectionsAlongCurve sections(iParam.Multiline.Convert(), 0);
    // The filter is made without a limit as well, with 0 in its place, so the polylines of each
    // plane pass through KeepClosePoints::Filter in both cases.
    sections.CreateLimitFilter(iParam.Limit.value_or(0.0));
    SectionsAlongCurve::Distances distances;
    for (const double distance : iParam.Distances) distances.New(distance);
    SectionsAlongCurve::TableOfTables tables;
    // The cloud is null because ComputeSections takes exactly one of cloud and mesh.
    const ExitCode code =
        ExitCodeOf(sections.Run(distances, {.InterpolateOnSegment = iParam.InterpolateOnSegment},
                                {.MinClosedLine = iParam.MinClosedLine, .MinOpenedLine = iParam.MinOpenedLine}, nullptr,
                                &iParam.Mesh.Convert(), tables, iParam.Thermo));
    if (code != ExitCode::Success) return {{}, code};

    Output output;
    // The tables hold one entry for each plane, null where the plane met nothing. Those stay empty
    // vectors here, so that Sections[i] belongs to Distances[i].
    output.Sections.resize(tables.size());
    for (std::size_t i = 0; i < tables.size(); ++i)
        if (tables[i]) output.Sections[i] = Data::Line::ToMultilineVector(*tables[i]);
    // The planes are still in the object after its run, so nothing is placed a second time.
    if (iParam.ComputeExtraInformations) DescribePlanes(sections, output);
    return {std::move(output), ExitCode::Success};
}

}  // namespace

Result<Output, ExitCode> MeshSectionAlongMultiline::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Mesh, iParam.Multiline, iParam.Distances, iParam.Limit, iParam.MinClosedLine, iParam.MinOpenedLine,
              iParam.InterpolateOnSegment, iParam.ComputeExtraInformations);
    // Run may throw, for instance when the cut of one plane breaks off; UnexpectedError is the
    // code handed over for that.
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam);
}

}  // namespace kyl::Algo::Section
