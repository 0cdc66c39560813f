// Each primitive becomes a mesh without links, and is copied for each node that places it. These parts are then joined.
//
// glTF has no other way to give a vertex two normals or texture coordinates than to repeat it, so the parts are welded
// as a rule. Where that would mix up what the file tells apart, features or values, they are only put together, and
// linked by the vertices that they have.
#include "kyl/io/surface/gltf/GLTFHelper.h"

#include <tiny_gltf.h>

#include <algorithm>
#include <limits>
#include <optional>

#include "kyl/algo/fusion/MergeMeshes.h"
#include "kyl/algo/reconstruction/CreateMesh.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/MeshTables.h"
#include "kyl/data/surface/repair/RemoveDuplicatedVertex.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/io/surface/gltf/GLB.h"
#include "kyl/io/surface/gltf/GLTF.h"
#include "kyl/io/surface/gltf/GltfAccessors_internal.h"
#include "kyl/io/surface/gltf/GltfConventions_internal.h"
#include "kyl/io/surface/gltf/GltfDocument_internal.h"
#include "kyl/io/surface/gltf/GltfNodes_internal.h"
#include "kyl/io/surface/gltf/GltfPrimitive_internal.h"
#include "kyl/platform/Progress.h"
#include "kyl/texture/KylTexture.h"

namespace kyl::IO::Details {

using Data::Primitive::ColorValue;
using Meshes = std::vector<Mesh>;
using ExitCode = GLTFHelper::ExitCodeLoad;

namespace {

constexpr double WeldTolerance = 0.0;  // one that suits the size: files hold metres, and also watches

// ---- Joining

bool HasValues(const Mesh& mesh) { return mesh.Convert().GetType() & GPolyhedron::FloatValue; }

// The range takes in those of all parts. The vertices of a part without values are marked so, lest they pass for 0.
void TakeValuesOf(Meshes& parts, GPolyhedron& whole) {
    float min = ColorValue::NoValue, max = -ColorValue::NoValue;
    for (Mesh& part : parts) {
        if (float low = 0.0f, high = 0.0f; part.Convert().GetGradientRange(low, high) == 0) {
            min = std::min(min, low), max = std::max(max, high);
        } else {
            for (MeshVertex* const v : part.Convert().Vertices) v->Colour.SetValueFloat(ColorValue::NoValue);
        }
    }
    whole.SetType(GPolyhedron::FloatValue);
    if (min <= max) whole.SetGradientRange(min, max);
}

// Moves the elements over, in their order.
template <class Element, class Add>
void MoveAll(Collection::TableIndexOf<Element>& from, const Add& add) {
    std::vector<Element*> elements(from.size());
    for (std::size_t i = elements.size(); i-- > 0;) elements[i] = from.RemoveLast();
    for (Element* const e : elements) add(e);
}

// Other than Mesh::AddMesh, this welds nothing.
Mesh PutTogether(Meshes& parts) {
    Mesh result;
    GPolyhedron& whole = result.Convert();
    if (std::ranges::any_of(parts, HasValues)) TakeValuesOf(parts, whole);
    for (Mesh& handle : parts) {
        GPolyhedron& part = handle.Convert();
        std::uint16_t texture = Triangle::NoTexture;
        if (!part.Textures.empty()) {
            texture = whole.GetTextureID(*part.Textures[0]);
            if (texture == Triangle::NoTexture) texture = whole.AddTexture(part.Textures[0]->GetCopy());
        }
        MoveAll(part.Vertices, [&](MeshVertex* v) { whole.Vertices.RecordNewElm(v); });
        MoveAll(part.Triangles, [&](Triangle* t) {
            t->Texture = texture;
            whole.InsertInTable(t);
        });
    }
    return result;
}

// Triangles that run through an edge in opposite directions become neighbours. Those with a repeated corner go.
void Link(Mesh& handle) {
    GPolyhedron& mesh = handle.Convert();
    std::vector<Triangle*> collapsed;
    for (Triangle* const t : mesh.Triangles)
        if (Data::Surface::HasRepeatedCorner(*t)) collapsed.push_back(t);
    if (!collapsed.empty()) {
        mesh.RemoveTriFromPoly(collapsed);
        mesh.UpdateTriUsing();
    }

    Algo::Reconstruction::BuildNeighborhood(handle);
    if (!Data::Surface::HasLinkRunningOneWay(mesh)) return;
    for (Triangle* const t : mesh.Triangles) {
        for (int k = 0; k < 3; ++k) {
            const int back = Data::Surface::EdgeBack(*t, k);
            if (back >= 0 && t->Neighbor[k]->Vertex[back] == t->Vertex[k]) Data::Surface::CutLink(*t, k);
        }
    }
}

Mesh OneMeshOf(Meshes weldedPieces) {
    if (weldedPieces.size() == 1) return weldedPieces.front();
    Mesh whole;
    whole.AddMesh(std::move(weldedPieces), false, nullptr);
    return whole;
}

Mesh Join(Meshes parts, bool withFeatures, Thermometer* progress) {
    using namespace Algo::Fusion;
    const bool hasValues = std::ranges::any_of(parts, HasValues);
    if (!withFeatures && !hasValues) {
        auto [merged, exitCode] =
            MergeMeshes::Compute({.MeshToMerge = parts, .Tolerance = WeldTolerance, .ProgressBar = progress});
        if (exitCode == MergeMeshes::ExitCode::Success) return OneMeshOf(std::move(merged.Meshes));
    }
    Mesh whole = PutTogether(parts);
    if (!withFeatures && hasValues) {
        RemoveDuplicatedVertex::InOut inOut{whole};
        RemoveDuplicatedVertex::Compute({}, inOut);
    }
    Link(whole);
    return whole;
}

// ---- Reading

// The mesh itself takes the first place, once the copies for the others are made.
void AddInstances(Mesh mesh, const GltfInstances& instances, Meshes& parts) {
    constexpr std::size_t MostElements = std::numeric_limits<std::uint32_t>::max() / 3;  // corners have 32-bit numbers
    RequireOfGltf(instances.size() * std::max(mesh.GetTriangleCount(), mesh.GetVertexCount()) <= MostElements);
    for (std::size_t i = 1; i < instances.size(); ++i)
        RequireOfGltf(ApplyTransformChain(parts.emplace_back(mesh.Clone()), instances[i]));
    RequireOfGltf(instances.empty() || ApplyTransformChain(mesh, instances.front()));
    parts.push_back(mesh);
}

// Most large meshes are one primitive of bare triangles, placed once. Their arrays go straight to the importer that
// MergeMeshes would call: a mesh in between doubles the time. Nothing when no triangle is left.
std::optional<Mesh> WeldGeometry(GltfGeometry geometry, const GltfInstances& instances, Thermometer* progress) {
    RequireOfGltf(instances.empty() || ApplyTransformChain(geometry, instances.front()));
    const auto& [points, corners] = geometry;
    constexpr std::size_t MostElements = std::numeric_limits<int>::max();
    if (corners.empty() || std::max(points.size(), corners.size()) > MostElements) return std::nullopt;
    static_assert(sizeof(GPointDouble) == 3 * sizeof(double));
    constexpr bool AreDoubles = true, AreWide = true, AreFromOne = false;
    int leftOut = 0;
    const auto pieces =
        GPolyhedron::ReadGlPoly(points.data(), AreDoubles, int(points.size()), corners.data(), AreWide,
                                int(corners.size() / 3), AreFromOne, {}, leftOut, progress, WeldTolerance);
    if (!pieces || pieces->empty() || (*pieces)[0]->Triangles.empty()) return std::nullopt;
    return OneMeshOf(Data::Surface::MoveToMeshVector(*pieces));
}

Mesh ReadMesh(const tinygltf::Model& model, const std::vector<tinygltf::Primitive>& primitives,
              const GltfInstances& instances, GltfImages& images, Thermometer* progress) {
    const bool withFeatures = std::ranges::count(model.extensionsUsed, Gltf::FeaturesExtension) != 0;
    if (!withFeatures && primitives.size() == 1 && instances.size() <= 1 && HasTriangles(primitives[0]) &&
        IsOnlyGeometry(model, primitives[0])) {
        if (const auto mesh = WeldGeometry(ReadGltfGeometry(model, primitives[0]), instances, progress)) return *mesh;
    }
    ProgressStages stages(progress, {7, 3});
    Thermometer* const ofPrimitives = stages.Next();
    Meshes parts;
    for (const tinygltf::Primitive& primitive : primitives) {
        if (!HasTriangles(primitive)) continue;
        Thermometer ofPrimitive(1.0 / double(primitives.size()), ofPrimitives);
        AddInstances(ReadGltfPrimitive(model, primitive, images, withFeatures, &ofPrimitive), instances, parts);
    }
    return Join(std::move(parts), withFeatures, stages.Next());
}

Meshes ReadMeshes(const tinygltf::Model& model, const FilePath& path, Thermometer* progress) {
    const std::vector<GltfInstances> instances = CollectGltfNodeTransforms(model);
    GltfImages images(model, path);
    Meshes meshes;
    for (std::size_t i = 0; i < model.meshes.size(); ++i) {
        Thermometer ofMesh(1.0 / double(model.meshes.size()), progress);
        meshes.push_back(ReadMesh(model, model.meshes[i].primitives, instances[i], images, &ofMesh));
        if (ofMesh.IsStopRequested()) throw Exception::E_Escape();  // the merging has swallowed its own
    }
    return meshes;
}

void Parse(const GLTFHelper::LoadInput& iParam, tinygltf::Model& model, Thermometer* progress) {
    const General::ThermProgressAutonomous ticking(progress, 5.0);
    ParseGltf(iParam.FilePath, iParam.FileFormat == GLTFHelper::Format::Binary, model);
}

Result<Meshes, ExitCode> Run(const GLTFHelper::LoadInput& iParam) try {
    if (!std::filesystem::exists(GetFileSystemPath(iParam.FilePath))) return {{}, ExitCode::FileNotFound};
    ProgressStages progress(iParam.ProgressBar, {1, 1});
    tinygltf::Model model;
    Parse(iParam, model, progress.Next());
    if (model.asset.version != Gltf::Version) return {{}, ExitCode::UnsupportedVersion};
    return {ReadMeshes(model, iParam.FilePath, progress.Next()), ExitCode::Success};
} catch (const InvalidGltf&) {
    return {{}, ExitCode::InvalidFile};
}

}  // namespace

Result<Meshes, ExitCode> GLTFHelper::Load(const LoadInput& iParam) {
    return RunAlgorithm(ExitCode::Failure, Run, iParam);
}

}  // namespace kyl::IO::Details

namespace kyl::IO::Surface {

using IO::Details::GLTFHelper;

Result<std::vector<Mesh>, GLB::ExitCodeLoad> GLB::Load(const LoadInput& iParam) {
    return GLTFHelper::Load({iParam.FilePath, GLTFHelper::Format::Binary, iParam.ProgressBar});
}

Result<std::vector<Mesh>, GLTF::ExitCodeLoad> GLTF::Load(const LoadInput& iParam) {
    return GLTFHelper::Load({iParam.FilePath, GLTFHelper::Format::Text, iParam.ProgressBar});
}

}  // namespace kyl::IO::Surface
