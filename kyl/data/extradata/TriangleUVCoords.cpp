#include "kyl/data/extradata/TriangleUVCoords.h"

#include "kyl/platform/Stream.h"

namespace kyl::Data::ExtraData {

ISerializeBase::ExitCodeWrite TriangleUVCoords::BinaryWrite(IO::ReadWrite& stream) const {
    return stream.WriteNext(m_Coords, sizeof m_Coords) == 0 ? ISerializeBase::ExitCodeWrite::Success
                                                            : ISerializeBase::ExitCodeWrite::Failure;
}

ISerializeBase::ExitCodeRead TriangleUVCoords::BinaryRead(IO::ReadWrite& stream) {
    return stream.ReadNext(m_Coords, sizeof m_Coords) == 0 ? ISerializeBase::ExitCodeRead::Success
                                                           : ISerializeBase::ExitCodeRead::PrematureEOF;
}

}  // namespace kyl::Data::ExtraData
