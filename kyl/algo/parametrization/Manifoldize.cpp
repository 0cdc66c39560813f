// Where sheets only touch, each gets vertices of its own: else all triangles there would count as faulty.
//
// Then a work list of meshes. One of several pieces is exploded; one with faulty triangles is divided into those and
// the rest. Both parts are looked at again, since the cut may have pinched a vertex. A mesh that doesn't get smaller is
// rebuilt once, which rids it of unused vertices, and after that falls into single triangles: so the list runs out.
#include "kyl/algo/parametrization/Manifoldize.h"

#include <algorithm>
#include <deque>

#include "kyl/algo/parametrization/Log_internal.h"
#include "kyl/algo/reconstruction/CreateMesh.h"
#include "kyl/algo/segmentation/mesh/MeshExplode.h"
#include "kyl/data/surface/attribute/CarriedData_internal.h"
#include "kyl/data/surface/GetSubMesh.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/data/surface/repair/SeparateFans_internal.h"
#include "kyl/foundation/Exceptions.h"

namespace kyl::Algo::Parametrization::Details {
namespace {

using Data::Surface::MeshEdit;
using Data::Surface::Details::FanOf;
using Data::Surface::Details::SeparateFans;
using MeshToolbox::GetSubMesh;
using Segmentation::MeshExplode;

struct Item {
    Data::Surface::Mesh Mesh;
    bool IsRebuilt = false;  // from an item with the same triangles
};

// Throws rather than lose triangles in silence.
std::vector<Mesh> Explode(const Mesh& mesh) {
    auto [output, exitCode] = MeshExplode::Compute({mesh});
    if (exitCode == MeshExplode::ExitCode::Failure) throw Exception::E_InconsistentValue();
    return std::move(output.Meshes);
}

// The pieces of the faulty triangles, then those of the mesh, which loses them.
std::vector<Mesh> SplitOff(Mesh& mesh, const std::vector<unsigned>& faulty) {
    std::vector<Mesh> pieces;
    if (!faulty.empty()) {
        const auto [output, exitCode] = GetSubMesh::Compute({mesh, faulty, true});
        if (exitCode != GetSubMesh::ExitCode::Success) throw Exception::E_InconsistentValue();
        pieces = Explode(output.ExtractedMesh);
        mesh.DeleteTriangles(faulty);
    }
    for (const Mesh& piece : Explode(mesh)) pieces.push_back(piece);
    return pieces;
}

// Whether there is an error; not every one has triangles to blame.
bool FindFaultyTriangles(const Mesh& mesh, std::vector<unsigned>& indices) {
    std::vector<const Triangle*> faulty;
    const auto code = mesh.Convert().HasTopologicalError(faulty, nullptr);
    for (const Triangle* t : faulty) indices.push_back(t->TableIndex);
    std::ranges::sort(indices);
    indices.erase(std::unique(indices.begin(), indices.end()), indices.end());
    return code != GPolyhedron::ExitCodeTopologicalError::NoError;
}

}  // namespace

std::vector<Mesh> Manifoldize(Mesh& mesh) {
    std::vector<Mesh> sound;
    if (mesh.IsEmpty()) return sound;
    const std::size_t countIn = mesh.GetTriangleCount();
    {
        const MeshEdit edit(mesh.Convert(), MeshEdit::Octree::Drop);
        SeparateFans(mesh.Convert(), FanOf::Links);
    }

    for (std::deque<Item> items = {{mesh}}; !items.empty(); items.pop_front()) {
        Item& item = items.front();
        const std::size_t count = item.Mesh.GetTriangleCount();
        std::vector<unsigned> faulty;
        if (const unsigned pieceCount = item.Mesh.CountPieces(false); pieceCount != 1) {
            Say(Verbosity::Warning, "Manifoldize: mesh is {} pieces, exploding.", pieceCount);
        } else if (!FindFaultyTriangles(item.Mesh, faulty)) {
            sound.push_back(item.Mesh);
            continue;
        }
        if (faulty.size() == count || (faulty.empty() && item.IsRebuilt)) {
            Say(Verbosity::Detail, "Manifoldize: all triangles are invalid, individualizing.");
            for (const Mesh& single : Individualize(item.Mesh)) sound.push_back(single);
            continue;
        }
        for (const Mesh& piece : SplitOff(item.Mesh, faulty))
            items.push_back({piece, piece.GetTriangleCount() == count});
    }

    std::size_t countOut = 0;
    for (const Mesh& piece : sound) countOut += piece.GetTriangleCount();
    if (countOut != countIn)
        Say(Verbosity::Error, "Manifoldize: triangle count change (from {} to {}).", countIn, countOut);
    return sound;
}

std::vector<Mesh> Individualize(Mesh mesh) {
    std::vector<Mesh> singles;
    singles.reserve(mesh.GetTriangleCount());
    for (const Triangle* t : mesh.Convert().Triangles) {
        Mesh single =
            Reconstruction::CreateMesh::Compute({{t->Corner(0), t->Corner(1), t->Corner(2)}, {0, 1, 2}}).Output;
        if (single.IsEmpty()) throw Exception::E_InconsistentValue();
        single.GetTriangle(0).ExtraData.CopyExtraDataFrom(t->ExtraData);
        Data::Surface::CarryOver({t}, single.Convert());
        singles.push_back(single);
    }
    return singles;
}

}  // namespace kyl::Algo::Parametrization::Details
