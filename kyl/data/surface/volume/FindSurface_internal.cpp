#include "kyl/data/surface/volume/FindSurface_internal.h"

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/foundation/Dump.h"
#include "kyl/io/surface/MSD.h"
#include "kyl/platform/PerThread.h"

namespace kyl::Data::Surface::FindSurface_internal {

bool FaceIsOnMesh(const GTetFace& face) {
    return VertexIsOnMeshAndNotOnBorder(face.GetVertex(0)) || VertexIsOnMeshAndNotOnBorder(face.GetVertex(1)) ||
           VertexIsOnMeshAndNotOnBorder(face.GetVertex(2));
}

// These tetrahedra lie anywhere in memory, and waiting for them is the largest cost of the extraction. Breadth first,
// many are on their way at a time.
std::vector<GTetrah*>* GetTetrasAroundVertex(const TetraVertex* v) {
    using Primitive::GTetInfo;
    std::vector<GTetrah*>& tetras = Block(v).GetAround().Tetras;
    if (!tetras.empty() || !v->Tetrah) return &tetras;
    thread_local PerThread<std::vector<GTetrah*>> kept;
    std::vector<GTetrah*>& queue = *kept;
    queue.assign(1, v->Tetrah);
    std::size_t found = 0;  // they move to the front of the queue
    for (std::size_t next = 0; next < queue.size(); ++next) {
        GTetrah* const t = queue[next];
        if (t->Info[0].Has(GTetInfo::Walked)) continue;
        t->Info[0].Set(GTetInfo::Walked);
        queue[found++] = t;
        const unsigned away = GTetrah::GetTriOppositeToVertex(t->FindVertexIndex(v));
        for (unsigned k = 1; k < 4; ++k) {
            __builtin_prefetch(t->Vertex[(away + 3 + k) % 4]);
            GTetrah* const neighbour = t->Neighbor[(away + k) % 4];
            if (!neighbour) continue;
            __builtin_prefetch(&neighbour->Info);
            __builtin_prefetch(&neighbour->Vertex[3]);
            queue.push_back(neighbour);
        }
    }
    // Each vertex takes memory once, in few different sizes, so that others soon find it free again.
    tetras.reserve((found + 15) / 16 * 16);
    tetras.assign(queue.begin(), queue.begin() + std::ptrdiff_t(found));
    for (GTetrah* const t : tetras) t->Info[0].Set(GTetInfo::Walked, false);
    return &tetras;
}

bool KnowsFront(const TetraVertex& v, const GVector3& normal) {
    constexpr double Steep =
        0.6;  // the cosine of 53 degrees: beside edges and on noisy points, normals are often 30 degrees off
    return v.IsScanningDirectionSet() && (v.GetCompressedNormalType() != TetraVertex::NormalKind::Measured ||
                                          std::abs(Dot(v.GetCompressedNormal(), normal)) >= Steep * normal.Length());
}

void OrientNormal(const TetraVertex& v, GVector3& normal) {
    const BlocInfoExtrSfr1& block = Block(&v);
    thread_local PerThread<Math::Algebra::GSolidAngle> kept;  // for its memory
    Math::Algebra::GSolidAngle& cone = *kept;
    if (block.Around)
        cone = block.Around->SolidAngle;
    else
        cone.Clear();
    const bool isTold =
        KnowsFront(v, normal) || (v.IsScanningDirectionSet() && cone.GetNormal().equals(GVector3::NullVector));
    if (!isTold && Dot(cone.GetNormal(), normal) < 0.0) normal = -normal;
    if (!block.IsOnSharpEdge) {
        cone.Insert(normal);
        normal = cone.GetNormal();
    }
    if (isTold && Dot(v.GetCompressedNormal(), normal) < 0.0) normal = -normal;
}

// ---- Files ----

namespace {

GPolyhedron Soup(const std::vector<const GTetFace*>& faces) {
    GPolyhedron mesh;
    for (const GTetFace* const face : faces) {
        Primitive::MeshVertex* corners[3];
        for (int k = 0; k < 3; ++k) {
            corners[k] = new Primitive::MeshVertex(face->GetVertex(k)->Position);
            mesh.Vertices.RecordNewElm(corners[k]);
        }
        mesh.InsertInTable(new Primitive::Triangle(corners[0], corners[1], corners[2]));
    }
    return mesh;
}

}  // namespace

void SaveToFile(const std::vector<GTetFace*>& faces, const std::string& name) {
    if (!DebugTool::Dump().IsActivated()) return;
    DebugTool::Dump().Mesh(name, Soup({faces.begin(), faces.end()}));
}
void SaveToFile(const std::vector<GTetFace*>& faces, const IO::FilePath& path) {
    GPolyhedron soup = Soup({faces.begin(), faces.end()});
    const Mesh mesh(&soup, Conversion::DontTakeOwnership{});
    IO::Surface::MSD::Save({mesh, path});
}
void SaveToFile(const std::vector<GTetNeighb>& faces, const std::string& name) {
    if (!DebugTool::Dump().IsActivated()) return;
    std::vector<const GTetFace*> borrowed;
    for (const GTetNeighb& pair : faces) borrowed.push_back(&pair.GetFace());
    DebugTool::Dump().Mesh(name, Soup(borrowed));
}

}  // namespace kyl::Data::Surface::FindSurface_internal
