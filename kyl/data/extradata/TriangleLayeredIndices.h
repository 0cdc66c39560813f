// The indices that each triangle of a mesh had at several moments: each setup adds a layer, and each removal takes the
// newest one away. Like legacy ids they travel with copies of the triangle, and they can be set up in scopes that nest:
//
//     const ScopeWithLayeredIndices indices(mesh);
//     const Mesh part = Cut(mesh);
//     const Triangle& source = mesh.GetTriangle(GetLayeredIndex(part, 0));
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "kyl/data/extradata/ExtraDataBase.h"
#include "kyl/data/ISerializeBase.h"
#include "kyl/Fwd.h"
#include "kyl/platform/Scope.h"

namespace kyl::Data::ExtraData {

class TriangleLayeredIndices : public MeshExtraData<TriangleLayeredIndices> {
public:
    static std::string GetStaticType() { return "__TriangleLayeredIndices"; }
    std::vector<std::uint32_t> Indices;  // the newest last

    ISerializeBase::ExitCodeWrite BinaryWrite(IO::ReadWrite& stream) const;
    ISerializeBase::ExitCodeRead BinaryRead(IO::ReadWrite& stream);  // behind the indices that it has
};

void SetupLayeredIndices(Surface::Mesh& mesh);
void RemoveLayeredIndices(Surface::Mesh& mesh);

std::uint32_t GetLayeredIndex(const Primitive::Triangle& triangle);  // the newest; Collection::NoTableIndex without one
std::uint32_t GetLayeredIndex(const Surface::Mesh& mesh, std::uint32_t triangleIndex);

bool AreLayeredIndicesDefined(const Surface::Mesh& mesh);  // on all triangles
bool AreLayeredIndicesDefined(const std::vector<Surface::Mesh>& meshes);

// The mesh has one layer more in this scope.
class ScopeWithLayeredIndices : public ScopeBase {
public:
    explicit ScopeWithLayeredIndices(const Surface::Mesh& mesh);
};

}  // namespace kyl::Data::ExtraData
