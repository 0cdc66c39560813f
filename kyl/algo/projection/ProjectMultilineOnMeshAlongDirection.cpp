// The octree gives the triangles near the swept polyline; the selection modes do the exact work on them.
#include "kyl/algo/projection/ProjectMultilineOnMeshAlongDirection.h"

#include <deque>
#include <unordered_map>

#include "kyl/algo/projection/ProjectionModes.h"
#include "kyl/data/extradata/ProjectionLocationExtraData.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/data/surface/SmallMesh_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/partition/selection/SelectInto_internal.h"
#include "kyl/partition/selection/triangle/SelTriIntLine.h"
#include "kyl/platform/table/TableCluster.h"

namespace kyl::Algo::Projection {

using AlongDirection = ProjectMultilineOnMeshAlongDirection;
using ExitCode = AlongDirection::ExitCode;
using Output = AlongDirection::Output;
using Data::ExtraData::ProjectionLocationExtraData;
using Data::Primitive::LineVertex;
using Data::Primitive::MeshVertex;

namespace {

// Each mode gets only the options it can use: Without neither fills holes nor reports gaps, and
// Hard alone receives the two unprojected lists. So for the other modes these lists stay as the
// caller passed them.
ExitCode RunMode(const AlongDirection::Input& iParam, const std::vector<Triangle*>& candidates, const Multiline& line,
                 Output& output, Thermometer* progress) {
    switch (iParam.SelectionMode) {
        case AlongDirection::SelectionMode::Without:
            return Details::ProjectionMultilineOnTrianglesNoSelection(
                candidates, line, iParam.Direction, iParam.SignedProjection, iParam.StoreProjectionLocation,
                output.ProjectedMultilines, progress);
        case AlongDirection::SelectionMode::Hard:
            return Details::ProjectionMultilineOnTrianglesHardSelection(
                candidates, line, iParam.Direction, iParam.SignedProjection, iParam.FillHoles,
                iParam.KeepUnprojectedPointsAndLines, iParam.StoreProjectionLocation, output.ProjectedMultilines,
                output.UnprojectedMultilines, output.UnprojectedPoints, progress);
        case AlongDirection::SelectionMode::Best:
            return Details::ProjectionMultilineOnTrianglesBestSelection(
                candidates, line, iParam.Direction, iParam.SignedProjection, iParam.FillHoles,
                iParam.StoreProjectionLocation, output.ProjectedMultilines, progress);
    }
    // Reached only with a value outside the enumeration, as every case returns.
    return ExitCode::NothingProjected;
}

// The modes only know the absolute accuracy. That is much in a small mesh, so they get enlarged copies there.
class EnlargedTriangles {
public:
    // Each triangle gets three corners of its own. A vertex that two neighbours share is copied
    // twice, so the copies are linked by equal positions and not by common MeshVertex objects.
    EnlargedTriangles(const std::vector<Triangle*>& originals, double enlargement) {
        for (Triangle* const t : originals) {
            std::array<MeshVertex*, 3> corners;
            for (int i = 0; i < 3; ++i) corners[i] = &m_Corners.emplace_back(t->Corner(i) * enlargement);
            Triangle& copy = m_Copies.emplace_back(corners[0], corners[1], corners[2]);
            copy.TableIndex = t->TableIndex;  // by which equals are sorted
            // Keyed by the address of the copy, which is what a projection location will hold
            // later.
            m_Originals.emplace(&copy, t);
        }
    }
    // The pointers lead into m_Copies and are good only as long as this object lives. They keep
    // the order of the originals.
    std::vector<Triangle*> GetCopies() {
        std::vector<Triangle*> copies;
        for (Triangle& copy : m_Copies) copies.push_back(&copy);
        return copies;
    }
    // Replaces the copies in the projection locations by the triangles they were made from. It has
    // to run before this object is destroyed, or the locations would point to triangles that are
    // gone. Vertices without a record, and records whose triangle is not one of the copies, stay
    // as they are.
    void NameOriginals(Multiline& line) const {
        const int typeId = General::GetFactoryTypeId<ProjectionLocationExtraData>();
        for (LineVertex* const v : line.Convert().GetVertices()) {
            auto* const record = static_cast<ProjectionLocationExtraData*>(v->ExtraData.GetExtraData(typeId));
            if (!record) continue;
            const auto original = m_Originals.find(record->Location.Triangle);
            if (original != m_Originals.end()) record->Location.Triangle = original->second;
        }
    }

private:
    // Deques, because emplace_back leaves their earlier elements in place: the copies point to the
    // corners, and m_Originals to the copies. A growing vector would move them.
    std::deque<MeshVertex> m_Corners;
    std::deque<Triangle> m_Copies;
    std::unordered_map<const Triangle*, Triangle*> m_Originals;
};

// Runs the mode in enlarged coordinates and scales the results back. With an enlargement of 100, a
// vertex at 0.03 goes in as 3 and a result at 3 comes out as 0.03. The direction is left alone, as
// its length does not matter. The caller's polyline is cloned and so keeps its coordinates.
ExitCode RunEnlarged(const AlongDirection::Input& iParam, const std::vector<Triangle*>& candidates, double enlargement,
                     Output& output, Thermometer* progress) {
    EnlargedTriangles enlarged(candidates, enlargement);
    Multiline line = iParam.MultilineToProject.Clone();
    line.Transform(Math::Utility::EnlargedBy(enlargement));
    const ExitCode code = RunMode(iParam, enlarged.GetCopies(), line, output, progress);
    // Done whatever the code is, since lines are handed out with NothingProjected and
    // HoleFillingFailed too.
    for (std::vector<Multiline>* const lines : {&output.ProjectedMultilines, &output.UnprojectedMultilines}) {
        for (Multiline& each : *lines) {
            each.Transform(Math::Utility::EnlargedBy(1.0 / enlargement));
            enlarged.NameOriginals(each);
        }
    }
    for (GPointDouble& p : output.UnprojectedPoints) p *= 1.0 / enlargement;
    return code;
}

Result<Output, ExitCode> Run(const AlongDirection::Input& iParam) {
    const Multiline& line = iParam.MultilineToProject;
    DebugTool::Dump().Mesh("ProjectMultilineOnMesh_Mesh", iParam.Mesh);
    DebugTool::Dump().Multiline("ProjectMultilineOnMesh_Multiline", line);
    if (line.IsEmpty()) return {{}, ExitCode::EmptyMultiline};
    if (iParam.Mesh.IsEmpty()) return {{}, ExitCode::EmptyMesh};
    if (!iParam.Direction.IsValid()) return {{}, ExitCode::InvalidDirection};

    // The first stage is the octree search, the second the selection mode.
    ProgressStages progress(iParam.ProgressBar, {0.2, 0.8});
    Output output;
    ExitCode code = ExitCode::NothingProjected;
    std::vector<Triangle*> candidates;
    // Without candidates no mode runs, and the code stays NothingProjected.
    if (GetCandidateTrianglesAlongDirection(iParam.Mesh, line, iParam.Direction, candidates, progress.Next())) {
        // A factor of exactly 1 means that the mesh is large enough for the absolute accuracy; the
        // modes then work on its own triangles and no copies are made.
        const double enlargement = Data::Surface::Details::EnlargementOf(CoreOf(iParam.Mesh));
        code = enlargement == 1.0 ? RunMode(iParam, candidates, line, output, progress.Next())
                                  : RunEnlarged(iParam, candidates, enlargement, output, progress.Next());
    } else if (iParam.KeepUnprojectedPointsAndLines) {
        // The whole polyline is a single gap here, whichever mode was asked for, and each of its
        // points counts as unprojected.
        output.UnprojectedMultilines.push_back(line.Clone());
        output.UnprojectedPoints.assign(line.begin(), line.end());
    }
    return {std::move(output), code};
}

}  // namespace

// Run passes an empty list, so there the result tells whether the search found anything. The
// triangles are only near the swept polyline; whether it really meets them is left to the modes.
bool GetCandidateTrianglesAlongDirection(const Mesh& mesh, const Multiline& line, const GVector3& direction,
                                         std::vector<Triangle*>& candidates, Thermometer* progress) {
    using namespace Partition::Selection;
    SelTriIntLine swept(line, direction);
    SelectedList selected;
    Select(Partition::Octree3D::ConstructVoxOcExplo3D(mesh), swept, {.Selected = &selected, .Progress = progress});
    // The cast is unchecked and relies on the octree of a mesh holding triangles.
    for (const SelectedComp& found : selected) candidates.push_back(static_cast<Triangle*>(found.m_Comp));
    return !candidates.empty();
}

Result<Output, ExitCode> AlongDirection::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Mesh, iParam.MultilineToProject, iParam.Direction, iParam.SelectionMode, iParam.SignedProjection,
              iParam.FillHoles, iParam.KeepUnprojectedPointsAndLines, iParam.ProgressBar);
    return RunAlgorithm(ExitCode::ExceptionCaught, Run, iParam);
}

}  // namespace kyl::Algo::Projection
