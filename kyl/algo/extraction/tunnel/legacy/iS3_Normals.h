// The normals that the older tunnel extraction keeps with a vertex.
#pragma once

#include <string>
#include <vector>

#include "kyl/data/extradata/ExtraDataBase.h"
#include "kyl/math/GVector3.h"

namespace kyl::Algo::TunnelExtractor_V1 {

// Mesh vertex: the normals of those voxels near it that were taken for lining. Doesn't go into files.
class iS3_Normals : public Data::ExtraData::MeshExtraData<iS3_Normals> {
public:
    static std::string GetStaticType() { return "__KylGVertexListOfNormals"; }
    std::vector<GVector3> Normals;
};

}  // namespace kyl::Algo::TunnelExtractor_V1
