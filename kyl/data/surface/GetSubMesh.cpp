// A few triangles are copied one by one, in the order of the list. For many, it is faster to copy them into a mesh with
// gaps, in parallel, and to close the gaps.
#include "kyl/data/surface/GetSubMesh.h"

#include <memory>
#include <unordered_map>

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/foundation/Algorithm.h"

namespace kyl::Algo::MeshToolbox {

using ExitCode = GetSubMesh::ExitCode;
using TriangleTable = Collection::TableSimpleOf<const Triangle>;

namespace {

constexpr double FewTriangles = 0.3;  // of all

// Null when a triangle isn't there, or has a corner that isn't.
std::unique_ptr<GPolyhedron> CopySelectedTriangles(const GPolyhedron& source, const TriangleTable& triangles,
                                                   bool keepTextures) {
    auto part = std::make_unique<GPolyhedron>();
    float min = 0.0f, max = 0.0f;
    part->SetType(source.GetType());
    if (source.GetGradientRange(min, max) == 0) part->SetGradientRange(min, max);

    std::unordered_map<const MeshVertex*, MeshVertex*> vertices;
    std::unordered_map<const Triangle*, Triangle*> copies;
    for (const Triangle* const t : triangles) {
        if (!t) return nullptr;
        Triangle*& copy = copies[t];
        if (copy) continue;  // listed twice
        MeshVertex* corners[3];
        for (int k = 0; k < 3; ++k) {
            if (!source.Vertices.IsPresent(t->Vertex[k])) return nullptr;
            MeshVertex*& v = vertices[t->Vertex[k]];
            if (!v) {
                auto made = std::make_unique<MeshVertex>();
                made->CopyFrom(*t->Vertex[k], MeshVertex::CopyPart::Attributes | MeshVertex::CopyPart::ExtraData);
                part->Vertices.RecordNewElm(made.get());
                v = made.release();
            }
            corners[k] = v;
        }
        auto made = std::make_unique<Triangle>(corners[0], corners[1], corners[2], part.get());
        made->CopyFrom(*t, Triangle::CopyPart::Attributes | (keepTextures ? Triangle::CopyPart::ExtraData : 0u));
        if (!keepTextures) made->Texture = Triangle::NoTexture;
        part->Triangles.RecordNewElm(made.get());
        copy = made.release();
    }
    for (const auto& [t, copy] : copies) {
        for (int k = 0; k < 3; ++k) {
            const auto neighbor = copies.find(t->Neighbor[k]);
            if (neighbor != copies.end()) copy->Neighbor[k] = neighbor->second;
        }
    }
    if (keepTextures) part->CopyTextureFrom(source);
    return part;
}

Result<GetSubMesh::Output, ExitCode> Run(const GetSubMesh::Input& iParam) {
    const GPolyhedron& source = iParam.OriginalMesh.Convert();
    const std::size_t count = iParam.TrianglesToUse.size();
    if (iParam.OriginalMesh.IsEmpty()) return {{}, ExitCode::EmptyMesh};
    if (count == 0) return {{}, ExitCode::NoTriangleToUse};
    if (count > source.Triangles.size()) return {{}, ExitCode::TooManyTriangles};

    TriangleTable triangles;
    triangles.Reserve(std::uint32_t(count));
    for (const unsigned i : iParam.TrianglesToUse) triangles.Add(source.Triangles.GetElm(i));
    std::unique_ptr<GPolyhedron> part;
    if (source.Triangles.size() * FewTriangles > double(count)) {
        part = CopySelectedTriangles(source, triangles, iParam.KeepTextures);
    } else {
        part = source.GetSubPolyUncompacted(triangles, iParam.KeepTextures);
        if (part) part->CompactTables();
    }
    if (!part) return {{}, ExitCode::CopyFailed};
    return {{Data::Surface::Mesh(std::move(part))}, ExitCode::Success};
}

}  // namespace

Result<GetSubMesh::Output, ExitCode> GetSubMesh::Compute(const Input& iParam) {
    KYL_TRACE(iParam.OriginalMesh, iParam.TrianglesToUse, iParam.KeepTextures);
    return RunAlgorithm(ExitCode::ExceptionCaught, Run, iParam);
}

}  // namespace kyl::Algo::MeshToolbox
