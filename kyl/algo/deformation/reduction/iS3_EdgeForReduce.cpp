#include "kyl/algo/deformation/reduction/iS3_EdgeForReduce.h"

#include <ostream>

namespace kyl::Algo::Deformation {

void iS3_EdgeForReduce::WriteTrace(std::ostream& stream) const {
    const auto indexOf = [](const Data::Primitive::MeshVertex* v) {
        return v ? v->TableIndex : Data::Primitive::NoTableIndex;
    };
    stream << "(iS3_EdgeForReduce::Index,VertexDestination,VertexToSuppress)" << Index << ','
           << indexOf(VertexDestination) << ',' << indexOf(VertexToSuppress);
}

}  // namespace kyl::Algo::Deformation
