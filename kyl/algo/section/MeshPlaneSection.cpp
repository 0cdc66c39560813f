// Plane sections are the iso-lines of the height along the normal. For a single plane the mesh's octree, if there is
// one, names the triangles near it, and the height is taken at their corners only; unless these are so many that all
// triangles are sooner looked at in turn.
#include "kyl/algo/section/MeshPlaneSection.h"

#include "kyl/algo/section/GradientLines_internal.h"
#include "kyl/algo/section/MeshSection_internal.h"
#include "kyl/data/line/MultilineTables.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/partition/selection/SelectInto_internal.h"
#include "kyl/partition/selection/triangle/SelectProcTri.h"
#include "kyl/partition/triangle/TriangleTree_internal.h"
#include "kyl/platform/table/TableCluster.h"

namespace kyl::Algo::Section {

namespace {

using LineTable = GMultiLine::MultiLineTable;
using Input = MeshPlaneSection::Input;
using ExitCode = MeshPlaneSection::ExitCode;

// Adds up the triangles in the leaves that the plane meets, until there are enough. One in several leaves counts for
// each.
void CountNearPlane(const Partition::Octree3D::VoxOcExplo3D& cell, const GPointDouble& point, const GVector3& normal,
                    std::size_t enough, std::size_t& count) {
    using Partition::Octree3D::TriangleTree;
    // Half the extent of the cube along the normal. For a size of 2 and the normal (0.6, 0.8, 0)
    // it is 1.4, so a plane farther than that from the centre misses the cube.
    const double reach = 0.5 * cell.size * (std::abs(normal.x) + std::abs(normal.y) + std::abs(normal.z));
    // The count stops soon after it reaches "enough", so it may only be compared with that limit
    // and isn't a total.
    if (!cell.voxel || count >= enough || std::abs(Dot(cell.centre - point, normal)) > reach) return;
    if (!cell.voxel->IsInternal()) {
        count += TriangleTree::TrianglesOf(std::as_const(*cell.voxel)).size();
        return;
    }
    for (int i = 0; i < 8; ++i)
        if (cell.voxel->children[i]) CountNearPlane(cell.Child(i), point, normal, enough, count);
}

// Those within the accuracy of the plane, by TableIndex. None when that is the whole octree.
std::vector<std::uint32_t> SearchOctree(const Mesh& mesh, const Partition::Octree3D::VoxOcExplo3D& root,
                                        const GPointDouble& point, const GVector3& normal, double accuracy) {
    using namespace Partition::Selection;
    const GVector3 down = -normal;
    // Each of the two planes bounding the slab has its normal pointing towards the other, so what
    // lies between them is on the inner side of both.
    const GPointDouble floor = point + accuracy * down, ceiling = point + accuracy * normal;
    SelPrcTriPlane slab(mesh.Convert(), {&floor, &ceiling}, {&normal, &down}, SelectProcTri::WithInside);
    SelectedList found;
    Select(root, slab, {.Selected = &found});

    std::vector<std::uint32_t> indices;
    indices.reserve(found.size());
    for (const SelectedComp& comp : found) indices.push_back(static_cast<const Triangle*>(comp.m_Comp)->TableIndex);
    // The search yields triangles in the order of the cells, but the tracing needs them ascending.
    std::ranges::sort(indices);
    return indices;
}

// Many files hold floats. So the corners of a flat face lie off the plane through one of them, by up to two steps of a
// float along the normal. On a map that would be much, and a millionth of the mesh's size is the most.
double RoundingOfFile(const Input& iParam, const GVector3& normal) {
    const GPointDouble& p = iParam.PointOnTheFirstPlane;
    const double reach = std::abs(normal.x * p.x) + std::abs(normal.y * p.y) + std::abs(normal.z * p.z);
    // With the normal along z and a point at z = 1000, two steps of a float are about 2.4e-4. On a
    // mesh of size 100 the other bound, 1e-4, is smaller and wins.
    return std::min(2.0 * std::numeric_limits<float>::epsilon() * reach,
                    1e-6 * iParam.Mesh.ComputeBoundingBox().GetMaxDimension());
}

std::unique_ptr<LineTable> CutByOnePlane(const Input& iParam, const GradientPlan& field, double rounding) {
    // Chooses the triangles near the plane, by the octree or by a scan, fills in the heights of
    // their corners and traces them. Returns null when no triangle both comes near the plane and
    // leaves it.
    const MeshCore& mesh = CoreOf(iParam.Mesh);
    const double accuracy = AccuracyOfSection(iParam.Mesh, {});
    const double level = field.ReferenceValue(MeshVertex(iParam.PointOnTheFirstPlane));

    // Not cleared: so only the pages that are written cost anything.
    const auto values = std::make_unique_for_overwrite<double[]>(mesh.Vertices.size());
    // Entries that this hasn't written are indeterminate. After an octree search only the corners
    // of the triangles found have a value, so nothing else may be read from the table.
    const auto evaluate = [&](const MeshVertex* v) { values[v->TableIndex] = field.Value(*v, nullptr); };
    const auto heightOf = [&](const MeshVertex* v) { return values[v->TableIndex] - level; };

    std::vector<std::uint32_t> triangles;
    const Partition::Octree3D::VoxOcExplo3D root = Partition::Octree3D::ConstructVoxOcExplo3D(iParam.Mesh);
    // The octree is used while the plane meets fewer than a quarter of the triangles, such as 249
    // of 1000. With fewer than four triangles the limit is 0, and the scan is always taken.
    const std::size_t many = mesh.Triangles.size() / 4;
    std::size_t count = 0;
    CountNearPlane(root, iParam.PointOnTheFirstPlane, *field.GetDirection(), many, count);
    if (count >= many) {
        std::ranges::for_each(mesh.Vertices, evaluate);
        for (std::uint32_t i = 0; i < mesh.Triangles.size(); ++i) {
            const Triangle& t = *mesh.Triangles[i];
            const double a = heightOf(t.Vertex[0]), b = heightOf(t.Vertex[1]), c = heightOf(t.Vertex[2]);
            // The triangle is near if its range of heights overlaps the band from -accuracy to
            // +accuracy, so one that merely touches the plane counts as well.
            const bool isNear = std::min({a, b, c}) <= accuracy && std::max({a, b, c}) >= -accuracy;
            // Minimum and maximum can't be relied on with NaN. In a sum of absolute values nothing
            // cancels out, so one corner without a usable value is enough to reject the triangle.
            if (isNear && InterfaceForGradLines::IsDefined(std::abs(a) + std::abs(b) + std::abs(c)))
                triangles.push_back(i);
        }
    } else {
        // The octree is searched by true positions, whereas the field moves heights within its
        // tolerance onto the plane. The slab must be as wide as the rounding, or triangles whose
        // corners are moved there would be missed.
        triangles = SearchOctree(iParam.Mesh, root, iParam.PointOnTheFirstPlane, *field.GetDirection(),
                                 std::max(accuracy, rounding));
        for (const std::uint32_t i : triangles) std::ranges::for_each(mesh.Triangles[i]->Vertex, evaluate);
    }
    const auto leavesPlane = [&](std::uint32_t i) {
        return std::ranges::any_of(mesh.Triangles[i]->Vertex,
                                   [&](const MeshVertex* v) { return std::abs(heightOf(v)) >= accuracy; });
    };
    // True for an empty list as well. A flat mesh that lies in the plane therefore has no section,
    // while a triangle that touches the plane with one corner is enough for a table, even if that
    // stays empty.
    if (std::ranges::none_of(triangles, leavesPlane)) return nullptr;

    const int minimum = AsMinimum(iParam.MinPointsInExtractedLine);
    const IsoLines wanted{.MinClosed = minimum, .MinOpen = minimum, .Mode = iParam.Mode, .Accuracy = accuracy};
    auto table = std::make_unique<LineTable>();
    // The indices are ascending from either branch: the scan counts upwards and the search sorts.
    // Each line is released to the table, which becomes its owner.
    for (auto& line : TraceIsoValue(field, values.get(), level, std::move(triangles), wanted, ClosedPieces(mesh)))
        table->Add(line.release());
    return table;
}

std::unique_ptr<LineTable> CutWholeMesh(const Input& iParam, const GradientPlan& field) {
    const int minimum = AsMinimum(iParam.MinPointsInExtractedLine);
    // Serves several planes, or a mesh without an octree. From a point at height 2, a distance of
    // 0.5 and 3 planes give the heights 2, 2.5 and 3.
    return TraceIsoLines(iParam.Mesh.Convert(), field, MeshVertex(iParam.PointOnTheFirstPlane),
                         {.Count = int(iParam.NumberOfParallelPlanes),
                          .Step = iParam.DistanceBetweenPlanes,
                          .MinClosed = minimum,
                          .MinOpen = minimum,
                          .Mode = iParam.Mode,
                          .Offset = iParam.OffsetDistance,
                          .Accuracy = AccuracyOfSection(iParam.Mesh, iParam.AbsoluteAccuracy),
                          .Progress = iParam.Thermo});
}

Result<MeshPlaneSection::Output, ExitCode> Run(const Input& iParam) {
    DebugTool::Dump().Mesh("MeshPlaneSection_Mesh", iParam.Mesh);
    if (iParam.Mesh.IsEmpty()) return {{}, ExitCode::EmptyMesh};
    if (!iParam.Normal.IsValid()) return {{}, ExitCode::InvalidNormal};
    if (iParam.NumberOfParallelPlanes == 0) return {{}, ExitCode::InvalidNumberOfPlanes};
    // These two checks are negations in order to refuse NaN as well; a distance of 0 passes.
    if (!(iParam.DistanceBetweenPlanes >= 0.0)) return {{}, ExitCode::InvalidDistance};
    if (!(iParam.AbsoluteAccuracy > 0.0)) return {{}, ExitCode::InvalidAccuracy};

    // Only with a unit normal are heights true distances, which can be compared with the accuracy,
    // the rounding and the distance between planes.
    const GVector3 normal = iParam.Normal.Normalized();
    const double rounding = RoundingOfFile(iParam, normal);
    const GradientPlan field(normal, iParam.PointOnTheFirstPlane, iParam.DistanceBetweenPlanes, rounding);
    // The count is tested first, so a cut by several planes never asks for the octree, nor waits
    // for it.
    const bool usesOctree =
        iParam.NumberOfParallelPlanes == 1 && iParam.Mesh.HasSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
    const std::unique_ptr<LineTable> lines =
        usesOctree ? CutByOnePlane(iParam, field, rounding) : CutWholeMesh(iParam, field);
    if (!lines) return {{}, ExitCode::NoSection};

    // The lines get the normal before they are converted, so that it is set on what the conversion
    // reads.
    for (GMultiLine* line : *lines) line->SetNormal(normal);
    return {{Data::Line::ToMultilineVector(*lines)}, ExitCode::Success};
}

}  // namespace

double GradientPlan::Value(const MeshVertex& vertex, const GradEdgePoint*) const {
    const double height = Dot(m_Normal, GVector3(vertex.Position));
    // Rounds to the closest plane of the family. With m_First = 1, a step of 0.5 and a height of
    // 2.00001, the quotient 2.00002 becomes 2 and the plane is at 2.0; a tolerance of 1e-4 then
    // returns exactly 2.0. Without a step there is only the plane at m_First, and no division by
    // 0.
    const double nearest = m_First + (m_Step > 0.0 ? std::round((height - m_First) / m_Step) * m_Step : 0.0);
    return std::abs(height - nearest) <= m_Tolerance ? nearest : height;
}

bool GradientPlan::IsWellOriented(const GPointDouble& from, const GPointDouble& to, const Triangle* triangle) const {
    // Seen from the side to which the triangle's normal points, the part above the plane lies to
    // the right of the line. On a triangle facing x, cut by a plane with its normal along z, lines
    // run towards -y. A triangle parallel to the plane gives 0, hence false for both directions.
    return Dot(m_Normal, Cross(to - from, triangle->GetNormal(0))) > 0.0;
}

Result<MeshPlaneSection::Output, ExitCode> MeshPlaneSection::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Mesh, iParam.Normal, iParam.PointOnTheFirstPlane, iParam.NumberOfParallelPlanes,
              iParam.DistanceBetweenPlanes, iParam.MinPointsInExtractedLine, iParam.Mode, iParam.AbsoluteAccuracy,
              iParam.Thermo);
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam);
}

}  // namespace kyl::Algo::Section
