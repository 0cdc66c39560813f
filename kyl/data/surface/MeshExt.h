// A mesh handle for algorithms that build or rework a mesh element by element, and that stores the mesh.
//
//     MeshExt mesh;
//     MeshVertex* const a = mesh.AddVertex(new MeshVertex(0.0, 0.0, 0.0)); ...
//     mesh.AddTriangle(new Triangle(a, b, c));
#pragma once

#include "kyl/data/ISerializeBase.h"
#include "kyl/data/surface/Mesh.h"

namespace kyl::Data::Primitive {
class TriangleSearchOctree;
}
namespace kyl::Texture {
class KylTexture;
}

namespace kyl::Data::Surface {

class MeshExt : public Mesh, private ISerializeBase {
public:
    using KylTexture = Texture::KylTexture;
    using TriangleSearchOctree = Primitive::TriangleSearchOctree;
    using ISerializeBase::ExitCodeRead;
    using ISerializeBase::ExitCodeWrite;

    enum class TrianglesNormalMode { All = 0, Missing = 1 };
    enum class VerticesNormalMode { All = 0, AllButGiven = 1, Missing = 2 };

    using Mesh::Mesh;
    MeshExt() = default;
    MeshExt(const Mesh& other) : Mesh(other) {}  // shares the mesh
    MeshExt(const MeshExt& other) = default;
    MeshExt(MeshExt&& other) : MeshExt(static_cast<const MeshExt&>(other)) {}
    MeshExt& operator=(const MeshExt& other) = default;
    MeshExt& operator=(MeshExt&& other) noexcept = default;

    // As native mesh streams. A handle whose mesh can't be read stays as it was.
    ExitCodeWrite BinaryWrite(IO::ReadWrite& stream, Thermometer* progress) const override;
    ExitCodeRead BinaryRead(IO::ReadWrite& stream, Thermometer* progress) override;

    GPolyhedron* GetRawPointer() { return m_Polyhedron.get(); }
    const GPolyhedron* GetRawPointer() const { return m_Polyhedron.get(); }

    // ---- Elements, see GPolyhedron. The mesh takes over what is added, and what is only removed is the caller's.
    Triangle* AddTriangle(Triangle* t);
    MeshVertex* AddVertex(MeshVertex* v);
    void DeleteTriangle(Triangle* t);
    void DeleteVertex(MeshVertex* v);
    void RemoveTriangle(Triangle* t);
    void RemoveVertex(MeshVertex* v);
    bool IsTrianglePresent(const Triangle* t) const;
    bool IsVertexPresent(const MeshVertex* v) const;
    bool FlipEdge(Triangle& a, Triangle& b);
    bool FlipEdge(Triangle& a, int edgeA, Triangle& b, int edgeB);
    bool FlipEdge(Triangle& a, int edge);
    void UpdateFreeEdgeAttrib();  // marks the vertices on free edges

    bool TransformNoCheck(const Matrix3x4& matrix) const;  // any matrix
    double ComputeSignature() const;
    using Mesh::IsManifold;
    ExitCodeManifold IsManifold(std::vector<const Triangle*>& faulty) const;
    TriangleSearchOctree* GetSpaceTree(SpaceTreeWaitMode wait);
    const TriangleSearchOctree* GetSpaceTree(SpaceTreeWaitMode wait) const;

    // ---- Compressed normals
    void ResetTrianglesCompressedNormal();
    void ResetVerticesCompressedNormal();
    void UpdateTrianglesCompressedNormal(TrianglesNormalMode mode);
    void UpdateVerticesCompressedNormal(VerticesNormalMode mode);

    // ---- Textures, known by their position; 65535 when none was added. Indices are below the count.
    unsigned AddTexture(KylTexture&& texture);
    unsigned AddTexture(const KylTexture& texture);
    KylTexture& GetTexture(unsigned i);
    const KylTexture& GetTexture(unsigned i) const;
    unsigned GetTextureCount() const;
    std::vector<KylTexture*> GetTextures();
    std::vector<const KylTexture*> GetTextures() const;
    void RemoveTexture(KylTexture& texture, bool renumber);  // and deletes it; nothing when the mesh hasn't got it
    void ClearTextures();

    struct Details {
        // Deletes triangles that are in no mesh, and empties the list. Null is allowed in it.
        static void FreeTriangleList(std::vector<Triangle*>& triangles);
    };
};

}  // namespace kyl::Data::Surface
