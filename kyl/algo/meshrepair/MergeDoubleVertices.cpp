// Vertices come in order. Each one joins the first cluster whose founder is close, or founds a new one; the mean of a
// cluster is the new vertex.
//
// New vertices are numbered along a grid of 10 x 10 x 10 cells over the mesh, and by the age of their clusters in each
// cell. "First" means this order too, and a founder more than one cell away isn't close. The search itself goes through
// a much finer grid, so that its time doesn't grow with the number of vertices in a cell.
#include "kyl/algo/meshrepair/MergeDoubleVertices.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <cstdlib>
#include <set>
#include <utility>
#include <vector>

#include "kyl/algo/reconstruction/CreateMesh.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/attribute/CarriedData_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/math/GPointDouble.h"
#include "kyl/math/GVector3.h"
#include "kyl/partition/PointCells_internal.h"

namespace kyl::Algo::MeshRepair::Details {

using ExitCode = MergeDoubleVertices::ExitCode;

namespace {

constexpr int CellsPerAxis = 10;  // of the grid into which vertices are sorted
constexpr std::uint32_t None = ~0u;

using Cell = std::array<int, 3>;

class Grid {
public:
    Grid(const Data::Primitive::GBBox& box, double tolerance) {
        const double margin = (box.GetUpperPt() - box.GetLowerPt()).Length() * tolerance;
        const GPointDouble &low = box.GetLowerPt(), &high = box.GetUpperPt();
        m_Low = {low.x - margin, low.y - margin, low.z - margin};
        m_Side = {(high.x - low.x + 2 * margin) / CellsPerAxis, (high.y - low.y + 2 * margin) / CellsPerAxis,
                  (high.z - low.z + 2 * margin) / CellsPerAxis};
    }
    Cell CellOf(const GPointDouble& p) const {
        const double place[3] = {p.x, p.y, p.z};
        Cell cell;
        for (std::size_t i = 0; i < 3; ++i) {
            const double along = (place[i] - m_Low[i]) / m_Side[i];  // not a number in a flat mesh
            cell[i] = along > 0.0 ? int(std::min(along, CellsPerAxis - 1.0)) : 0;
        }
        return cell;
    }
    static int Index(const Cell& cell) { return cell[0] + CellsPerAxis * (cell[1] + CellsPerAxis * cell[2]); }

private:
    std::array<double, 3> m_Low, m_Side;
};

struct Cluster {
    GPointDouble founder;
    Cell cell;
    std::uint32_t sheet;
};

class Founders {
public:
    Founders(std::size_t count, double tolerance)
        : m_Tolerance(std::max(tolerance, 0.0)),
          m_ByPlace(count, m_Tolerance > 0.0 ? std::sqrt(m_Tolerance) : 1.0, 2.0) {}

    // The first one in order that is close to the vertex, or None.
    std::uint32_t Find(const GPointDouble& p, const Cell& cell, std::uint32_t sheet) const {
        std::uint32_t best = None;
        if (sheet == MergeDoubleVertices::Input::Alone) return best;
        m_ByPlace.ForEachNear(p, [&](std::uint32_t c) {
            const bool areApart = m_Clusters[c].sheet == MergeDoubleVertices::Input::Alone ||
                                  (sheet != MergeDoubleVertices::Input::Any &&
                                   (sheet == m_Clusters[c].sheet || m_Joined.contains({c, sheet})));
            if (!areApart && IsClose(m_Clusters[c], p, cell) && (best == None || IsBefore(c, best))) best = c;
        });
        return best;
    }
    std::uint32_t Add(const GPointDouble& p, const Cell& cell, std::uint32_t sheet) {
        const auto number = std::uint32_t(m_Clusters.size());
        m_ByPlace.Add(number, p);
        m_Clusters.push_back({p, cell, sheet});
        return number;
    }
    void Join(std::uint32_t cluster, std::uint32_t sheet) { m_Joined.emplace(cluster, sheet); }
    const std::vector<Cluster>& GetAll() const { return m_Clusters; }

private:
    bool IsClose(const Cluster& cluster, const GPointDouble& p, const Cell& cell) const {
        if (!((p - cluster.founder).SquareLength() < m_Tolerance)) return false;
        for (std::size_t i = 0; i < 3; ++i)
            if (std::abs(cluster.cell[i] - cell[i]) > 1) return false;
        return true;
    }
    bool IsBefore(std::uint32_t a, std::uint32_t b) const {
        const int cellOfA = Grid::Index(m_Clusters[a].cell), cellOfB = Grid::Index(m_Clusters[b].cell);
        return cellOfA != cellOfB ? cellOfA < cellOfB : a < b;
    }

    double m_Tolerance;  // a squared distance
    Partition::PointCells m_ByPlace;
    std::vector<Cluster> m_Clusters;
    std::set<std::pair<std::uint32_t, std::uint32_t>> m_Joined;  // clusters, and the sheets of those that joined them
};

// The number that each cluster's vertex gets.
std::vector<unsigned> NumbersOf(const std::vector<Cluster>& clusters) {
    std::vector<unsigned> next(CellsPerAxis * CellsPerAxis * CellsPerAxis + 1);
    for (const Cluster& cluster : clusters) ++next[std::size_t(Grid::Index(cluster.cell)) + 1];
    for (std::size_t i = 1; i < next.size(); ++i) next[i] += next[i - 1];
    std::vector<unsigned> numbers;
    numbers.reserve(clusters.size());
    for (const Cluster& cluster : clusters) numbers.push_back(next[std::size_t(Grid::Index(cluster.cell))]++);
    return numbers;
}

Result<MergeDoubleVertices::Output, ExitCode> Run(const MergeDoubleVertices::Input& iParam) {
    const Mesh& mesh = *iParam.Mesh;
    if (mesh.IsEmpty()) return {{}, ExitCode::EmptyMesh};

    const Grid grid(mesh.ComputeBoundingBox(), iParam.Tolerance);
    Founders founders(mesh.GetVertexCount(), iParam.Tolerance);
    std::vector<std::uint32_t> clusterOf(mesh.GetVertexCount());
    for (std::uint32_t i = 0; i < mesh.GetVertexCount(); ++i) {
        const GPointDouble& p = mesh.GetVertex(i).Position;
        const Cell cell = grid.CellOf(p);
        const std::uint32_t sheet = iParam.Sheets ? (*iParam.Sheets)[i] : MergeDoubleVertices::Input::Any;
        clusterOf[i] = founders.Find(p, cell, sheet);
        if (clusterOf[i] == None)
            clusterOf[i] = founders.Add(p, cell, sheet);
        else if (iParam.Sheets)
            founders.Join(clusterOf[i], sheet);
    }
    const std::vector<Cluster>& clusters = founders.GetAll();
    if (clusters.size() == clusterOf.size()) return {{mesh}, ExitCode::Success};

    const std::vector<unsigned> numbers = NumbersOf(clusters);
    std::vector<GPointDouble> points(clusters.size());
    std::vector<unsigned> counts(clusters.size()), triangles;
    for (std::uint32_t i = 0; i < clusterOf.size(); ++i) {
        points[numbers[clusterOf[i]]] += mesh.GetVertex(i).Position;
        ++counts[numbers[clusterOf[i]]];
    }
    for (std::size_t i = 0; i < points.size(); ++i) points[i] *= 1.0 / counts[i];
    triangles.reserve(3 * std::size_t{mesh.GetTriangleCount()});
    std::vector<const Data::Primitive::Triangle*> origins;
    double foldedArea = 0.0;
    const bool hasData = Data::Surface::HasCarriedData(mesh.Convert());
    for (const Data::Primitive::Triangle* const t : mesh.GetTriangles()) {
        const auto corner = [&](int k) { return numbers[clusterOf[t->Vertex[k]->TableIndex]]; };
        const unsigned a = corner(0), b = corner(1), c = corner(2);
        if (a == b || b == c || c == a) continue;
        const GVector3 normal = Cross(points[b] - points[a], points[c] - points[a]);
        if (Dot(t->GetNormal(0), normal) < 0.0) foldedArea += 0.5 * normal.Length();
        triangles.insert(triangles.end(), {a, b, c});
        if (hasData) origins.push_back(t);
    }
    auto [merged, exitCode] = Reconstruction::CreateMesh::Compute({points, triangles, true});
    if (exitCode == Reconstruction::CreateMesh::ExitCode::UnexpectedError) return {{}, ExitCode::UnexpectedError};
    if (!merged.IsEmpty()) Data::Surface::CarryOver(origins, merged.Convert());
    return {{merged, foldedArea}, ExitCode::Success};  // empty when no triangle is left
}

}  // namespace

Result<MergeDoubleVertices::Output, ExitCode> MergeDoubleVertices::Compute(const Input& iParam) {
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam);
}

}  // namespace kyl::Algo::MeshRepair::Details
