// A grid is meshed line by line. Each cell closes up to two triangles with the cells before it:
//
//     line i - 1:       D --- E
//                      / \   /
//     line i:         L --- V
//
// Their neighbours are the triangle made last, and the first triangle of E, so the mesh is linked as it grows.
#include <utility>

#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/CloudValues_internal.h"
#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/GCloudPointData.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/platform/Progress.h"
#include "kyl/scanner/grid/GridHex.h"

namespace kyl {

using Data::Primitive::ColorValue;

namespace {

// Turns a hexagonal grid into a linked triangle mesh or a point cloud, and rates the points of an
// existing cloud by the cells they fall in. For a mesh, CreateGPoly feeds the lines to the mesher
// in ascending order, empty ones included, since each cell looks back at the line before. Vertices
// without a triangle are deleted only at the end, because the list of first triangles is indexed
// by vertex position while lines are being added. The cloud functions need no such order and take
// each cell or point by itself.
class GridMesher {
public:
    GridMesher(const GridHex& grid, const GridHex::CreatePolyInput& input, MeshCore& mesh)
        : m_Grid(grid), m_Input(input), m_Mesh(mesh) {}

    void AddLine(int i) {
        // The current line is emptied before the lookup, so a missing line leaves nothing for the
        // next one to connect to.
        m_Previous = std::exchange(m_Current, {});
        const GridHex::Line* const line = m_Grid.Lines().At(i);
        if (!line) return;
        Triangle* last = nullptr;
        for (int j = line->First(); j < line->End(); ++j) last = AddCell({i, j}, last);
    }

private:
    // Takes and returns the triangle at the end of the line so far, if there is one.
    Triangle* AddCell(GPoint2DIndex c, Triangle* last) {
        const GridCellHex* const cell = m_Grid.FindValid(c);
        if (!cell) return nullptr;
        MeshVertex* const v = m_Current.Reach(c.j) = AddVertex(c, *cell);
        MeshVertex *const l = m_Current.At(c.j - 1), *const d = m_Previous.At(c.j), *const e = m_Previous.At(c.j + 1);
        // Both triangles contain D, so without it nothing can be closed. The vertex stays in the
        // line and may still serve later cells.
        if (!d || (!l && !e)) return nullptr;
        // Only the two triangles this cell would close are left out. Its vertex is already in the
        // line, so the next cell and the next line can still build on it.
        if (m_Input.SkipPinchedVertices && IsPinched(c)) {
            m_Pinched.GetOrCreate(c);
            return nullptr;
        }
        Triangle* const first = m_FirstTriangles[v->TableIndex] = l ? AddTriangle(v, l, d) : nullptr;
        // Edge k runs from corner k to the next. Edge 1 of (V, L, D) is L-D, which the last
        // triangle of the cell before has as its edge 2.
        Link(first, 1, last, 2);
        Triangle* const second = e ? AddTriangle(v, d, e) : nullptr;
        Link(second, 0, first, 2);
        // Edge 1 of (V, D, E) is D-E, which is edge 0 of E's first triangle, as D is the left
        // neighbour of E. The check also keeps a null e from being read.
        if (second) Link(second, 1, m_FirstTriangles[e->TableIndex], 0);
        // Null if the second triangle is missing, even when there is a first: only the second has
        // the edge V-E that the next cell builds on.
        return second;
    }

    MeshVertex* AddVertex(GPoint2DIndex c, const GridCellHex& cell) {
        auto* const v = new MeshVertex(m_Grid.CellPoint(c));
        m_Mesh.Vertices.RecordNewElm(v);
        // One entry per vertex, added in step with the mesh, so that TableIndex finds it.
        m_FirstTriangles.push_back(nullptr);
        v->Colour.SetValueFloat(float(cell.score.GetQuality(m_Input.QualityWithCurvature)));
        if (m_Input.WithScanningScore)
            v->ExtraData.AddExtraData(*new Scanner::ScanningScoreVertexExtraData(cell.score));
        return v;
    }

    Triangle* AddTriangle(MeshVertex* a, MeshVertex* b, MeshVertex* c) {
        const double squareSide = m_Grid.cellSize * m_Grid.cellSize;
        if (!IsSmallTriangle(a->Position, b->Position, c->Position, squareSide, m_Input.MaxTriangleFactor))
            return nullptr;
        auto* const t = new Triangle(a, b, c);
        m_Mesh.InsertInTable(t);
        return t;
    }

    static void Link(Triangle* a, int edgeOfA, Triangle* b, int edgeOfB) {
        if (!a || !b) return;
        a->Neighbor[edgeOfA] = b;
        b->Neighbor[edgeOfB] = a;
    }

    // Two gaps in the ring of neighbours. Those that are pinched themselves don't part one gap from the next.
    bool IsPinched(GPoint2DIndex c) const {
        // Starts from the last neighbour, so that a gap across the end of the ring counts once. If
        // the ring is present, missing, missing, present, missing, present, the count rises at the
        // second and fifth step and the cell is pinched. A full or an empty ring gives 0.
        bool isPresent = m_Grid.Find(c + HexNeighbours.back());
        int gaps = 0;
        for (const GPoint2DIndex step : HexNeighbours) {
            if (!m_Grid.Find(c + step)) {
                gaps += std::exchange(isPresent, false);
            } else if (!m_Pinched.Find(c + step)) {
                isPresent = true;
            }
        }
        return gaps >= 2;
    }

    const GridHex& m_Grid;
    const GridHex::CreatePolyInput& m_Input;
    GPolyhedron& m_Mesh;
    iS3_GridLine<MeshVertex*> m_Previous, m_Current;
    std::vector<Triangle*> m_FirstTriangles;  // (V, L, D), by the index of V
    iS3_Grid<bool> m_Pinched;
};

}  // namespace

GPolyhedron* GridHex::CreateGPoly(const CreatePolyInput& input) const {
    auto mesh = std::make_unique<GPolyhedron>();
    mesh->SetType(GPolyhedron::CompressedValue);
    mesh->SetGradientRange(0.0f, 1.0f);
    {
        // Scoped so that the edit is over before the mesh is released to the caller, who owns it
        // from then on.
        const Data::Surface::MeshEdit edit(*mesh);
        General::ThermProgress progress(input.Progress, Lines().End() - Lines().First());
        GridMesher mesher(*this, input, *mesh);
        for (int i = Lines().First(); i < Lines().End(); ++i) {
            mesher.AddLine(i);
            progress.Progress(1.0, ProgressMode::Increment);
        }
        // The index moves on only past a vertex that is kept. After a deletion it is tested again
        // against the smaller list.
        for (std::uint32_t k = 0; k < mesh->Vertices.size();) {
            if (mesh->Vertices[k]->TriUsing) {
                ++k;
            } else {
                mesh->DeleteVertex(mesh->Vertices[k]);
            }
        }
    }
    return mesh.release();
}

void GridHex::ToCloud(GCloud& cloud, EToCloudMode mode, bool qualityWithCurvature) const {
    using Data::ExtraData::CloudInspectionExtraData;
    // No patch of a grid before this one began at the same point.
    cloud.NewPatch(cloud.GetNumber(), nullptr, &viewAxis, nullptr);

    GPointDouble point;
    ColorValue value;
    Data::Cloud::GCloudPointData valued;
    if (mode == EToCloudMode::Quality || mode == EToCloudMode::Curvature) {
        SetValueType(cloud, GCloud::FloatValue);
        cloud.AddExtraData(General::GetFactoryTypeId<CloudInspectionExtraData>());
        // The address is kept, so each cell only has to set point and value before adding.
        valued.Point = &point;
        valued.AddExtraData<CloudInspectionExtraData>(value);
    }

    ForEach([&](GPoint2DIndex c, const GridCellHex& cell) {
        if (cell.state == GridCellHex::Excluded) return;
        switch (mode) {
            case EToCloudMode::Centres:
            case EToCloudMode::Samples:
            case EToCloudMode::Surface:
                return cloud.AddPointInMemory(CellPoint(c));
            case EToCloudMode::Corners:
            case EToCloudMode::FlatCorners:
                // The corners are added in the local frame, before the step into the world. Each
                // cell gives its own six, so corners shared by neighbours come out repeatedly.
                point = frame.skewToLocal * GPointDouble(c.i, c.j, mode == EToCloudMode::Corners ? cell.height : 0.0f);
                for (const GVector3& corner : hexCorners) cloud.AddPointInMemory(frame.localToWorld * (point + corner));
                return;
            case EToCloudMode::Quality:
            case EToCloudMode::Curvature:
                point = CellPoint(c);
                value.SetValueFloat(mode == EToCloudMode::Quality ? float(cell.score.GetQuality(qualityWithCurvature))
                                                                  : float(cell.score.GetScore(CellScore::Curvature)));
                cloud.AddPoint(valued, /*allowReframe=*/true);
        }
    });
    // Quality is a share of 1, so its range is fixed. Curvature scores run on another scale and
    // keep the range they have.
    if (mode == EToCloudMode::Quality) SetValueType(cloud, cloud.GetType(), {.Max = 1.0f});
}

void GridHex::SetQuality(GCloud& cloud) const {
    namespace Component = Data::Cloud::Component;
    SetValueType(cloud, GCloud::FloatValue, {.Max = 1.0f});
    cloud.UnshareColorExtraData();
    const Data::Cloud::CloudRange points(cloud, Component::Coordinate(), Component::WriteUntypedColor());
    // The points can be handled in parallel because each step only reads the grid and writes the
    // value of its own point.
    Multithread::TBBHelper::ParallelForEach(Multithread::TBBHelper::MakeBlockedRange(points), [this](auto&& point) {
        auto&& [position, value] = point;
        const GridCellHex* const cell = Find(WorldPointToCell(position));
        // A point without a cell is marked as having no value, which is not the same as a quality
        // of 0.
        value.SetValueFloat(cell ? float(cell->score.GetQuality(true)) : ColorValue::NoValue);
    });
}

}  // namespace kyl
