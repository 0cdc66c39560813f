// Triangle: the indices of its three neighbours, for a reader that links them once all triangles are there.
#pragma once

#include <string>
#include <type_traits>

#include "kyl/data/extradata/ExtraDataBase.h"

namespace kyl::Data::ExtraData {

template <class Index>  // int or unsigned
class NeighborTriangleIndex : public MeshExtraData<NeighborTriangleIndex<Index>> {
public:
    static std::string GetStaticType() {
        return std::string("__KylNeighborTriangleIndex") + (std::is_signed_v<Index> ? "int" : "unsigned int");
    }
    Index Indices[3] = {};
};

}  // namespace kyl::Data::ExtraData
