// The labels are read into a table by triangle index. Each elementary operation makes a new table from the former one,
// by a breadth-first walk around every triangle. Only the last table is written to the mesh.
#include "kyl/algo/segmentation/mesh/MeshExtraDataMorphologicalOperation.h"

#include <algorithm>
#include <cassert>

#include "kyl/data/extradata/MeshExtraDataTypes.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/TBBHelper.h"

namespace kyl::Algo::Segmentation {

using Data::ExtraData::MeshMorphoOpResultExtraData;
using Input = MeshExtraDataMorphologicalOperation::Input;
using ExitCode = MeshExtraDataMorphologicalOperation::ExitCode;
using Operation = MeshExtraDataMorphologicalOperation::Operation;
namespace TBBHelper = Multithread::TBBHelper;

namespace {

using Labels = std::vector<std::uint32_t>;
using LabelTable = std::vector<Labels>;  // by triangle index

int ResultType() { return General::GetFactoryTypeId<MeshMorphoOpResultExtraData>(); }
Labels& LabelsOn(Triangle& t) {
    return static_cast<MeshMorphoOpResultExtraData*>(t.ExtraData.GetExtraData(ResultType()))->Labels;
}

// Walks the neighbourhoods of triangles, of each one once. What a walk has met is stamped with the index of its centre,
// so nothing has to be cleared between walks.
class RingWalk {
public:
    RingWalk(const Mesh& mesh, std::uint32_t rings)
        : m_Mesh(mesh), m_Rings(rings), m_Stamps(mesh.GetTriangleCount(), Data::Primitive::NoTableIndex) {}

    // Calls visit(index) for the triangles around the centre, while that returns true.
    template <class Visit>
    void Around(std::uint32_t centre, const Visit& visit) {
        m_Met.assign(1, &m_Mesh.GetTriangle(centre));
        m_Stamps[centre] = centre;
        std::size_t next = 0;
        for (std::uint32_t ring = 0; ring < m_Rings && next < m_Met.size(); ++ring) {
            for (const std::size_t ringEnd = m_Met.size(); next < ringEnd; ++next) {
                for (const Triangle* const n : m_Met[next]->Neighbor) {
                    if (!n || std::exchange(m_Stamps[n->TableIndex], centre) == centre) continue;
                    if (!visit(n->TableIndex)) return;
                    m_Met.push_back(n);
                }
            }
        }
    }

private:
    const Mesh& m_Mesh;
    std::uint32_t m_Rings;
    std::vector<std::uint32_t> m_Stamps;
    std::vector<const Triangle*> m_Met;
};

// The table in which each triangle has its labels after combine(own, other) with those of all triangles around it.
// That returns whether further ones can still make a change.
template <class Combine>
LabelTable CombineAround(const Mesh& mesh, const LabelTable& table, std::uint32_t rings, const Combine& combine) {
    constexpr std::size_t MostChunks = 64;  // each has stamps for the whole mesh
    const std::size_t grain = std::max(TBBHelper::DefaultGrain, table.size() / MostChunks);
    LabelTable result(table.size());
    TBBHelper::ParallelForRange(Multithread::Indices(0, mesh.GetTriangleCount(), grain), [&](const auto& chunk) {
        RingWalk walk(mesh, rings);
        for (const std::uint32_t t : chunk) {
            result[t] = table[t];
            walk.Around(t, [&](std::uint32_t other) { return combine(result[t], table[other]); });
        }
    });
    return result;
}

bool Holds(const Labels& labels, std::uint32_t label) { return std::ranges::find(labels, label) != labels.end(); }

LabelTable ComputeErosion(const Mesh& mesh, const LabelTable& table, std::uint32_t rings) {
    return CombineAround(mesh, table, rings, [](Labels& own, const Labels& other) {
        std::erase_if(own, [&](std::uint32_t label) { return !Holds(other, label); });
        return !own.empty();
    });
}

LabelTable ComputeDilatation(const Mesh& mesh, LabelTable table, std::uint32_t rings) {
    for (Labels& labels : table) {
        std::ranges::sort(labels);
        labels.erase(std::unique(labels.begin(), labels.end()), labels.end());
    }
    return CombineAround(mesh, table, rings, [](Labels& own, const Labels& other) {
        assert(std::ranges::is_sorted(own));
        for (const std::uint32_t label : other) {
            const auto place = std::ranges::lower_bound(own, label);
            if (place == own.end() || *place != label) own.insert(place, label);
        }
        return true;
    });
}

ExitCode Run(const Input& iParam, Mesh& mesh) {
    const Operation operation = iParam.Operation;
    if (mesh.IsEmpty()) return ExitCode::EmptyMesh;
    if (!iParam.ExtraDataToLabel) return ExitCode::NoLabelFunction;
    if (iParam.ExtraDataID == -1) return ExitCode::InvalidExtraDataID;
    if (!mesh.IsExtraDataDefinedOnAllTriangles(iParam.ExtraDataID)) return ExitCode::MissingExtraData;
    if (operation > Operation::Closing) return ExitCode::UnknownOperation;

    const bool hasLists = mesh.IsExtraDataDefinedOnAllTriangles(ResultType());
    LabelTable table;
    table.reserve(mesh.GetTriangleCount());
    for (Triangle* const t : mesh.GetTriangles()) {
        table.push_back(hasLists ? LabelsOn(*t)
                                 : Labels{iParam.ExtraDataToLabel(*t->ExtraData.GetExtraData(iParam.ExtraDataID))});
    }

    const std::uint32_t rings = iParam.NumberOfRings;
    if (operation == Operation::Erosion || operation == Operation::Opening) table = ComputeErosion(mesh, table, rings);
    if (operation != Operation::Erosion) table = ComputeDilatation(mesh, std::move(table), rings);
    if (operation == Operation::Closing) table = ComputeErosion(mesh, table, rings);

    if (!hasLists && !mesh.AddTriangleExtraData(ResultType(), nullptr)) return ExitCode::ResultDataNotAdded;
    for (Triangle* const t : mesh.GetTriangles()) LabelsOn(*t) = std::move(table[t->TableIndex]);
    return ExitCode::Success;
}

}  // namespace

ExitCode MeshExtraDataMorphologicalOperation::Compute(const Input& iParam, InOut& ioParam) {
    return RunAlgorithm(ExitCode::Failure, Run, iParam, ioParam.Mesh);
}

}  // namespace kyl::Algo::Segmentation
