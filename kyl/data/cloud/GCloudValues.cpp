#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/platform/Factory.h"

namespace kyl::Data::Cloud {

using General::GetFactoryTypeId;

bool IsColorType(int typeId) {
    return typeId != -1 && (typeId == GetFactoryTypeId<ExtraData::CloudColorExtraData>() ||
                            typeId == GetFactoryTypeId<ExtraData::CloudInspectionExtraData>() ||
                            typeId == GetFactoryTypeId<ExtraData::CloudIntensityExtraData>());
}

}  // namespace kyl::Data::Cloud
