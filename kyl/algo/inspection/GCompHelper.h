// How far components lie from each other, point by point.
#pragma once

#include <cstdint>

namespace kyl::Data {
class GComp;
namespace Cloud {
class GCloud;
}
}  // namespace kyl::Data
namespace kyl::General {
class Thermometer;
}
namespace kyl::Math::Algebra {
struct GVector3;
}

namespace kyl::Data {

class GCompHelper {
public:
    enum ProjMask : int {
        ProjMask_ExcludeBorders = 0x01,  // no matches on the borders of a mesh
        ProjMask_ForwardOnly = 0x02,     // along the direction, not against it
        ProjMask_StoreProjPoint = 0x04,  // as CloudProjPointExtraData
        ProjMask_StoreProjDir = 0x08,    // as CloudProjDirExtraData: from each point to its match
        ProjMask_UseMaxCos = 0x10,
        ProjMask_MaxCosOnNormals = 0x40,
    };
    enum CompareMode : int { CompareMode_OnReference = 1, CompareMode_OnCompared = 2 };  // whose copy gets the values

    // A cloud against a cloud, a mesh or a feature. The result is new and belongs to the caller: on the compared side,
    // a clone of the cloud, with the deviations as inspection values. Null after a failure. What is given by pointer
    // may be null, but for the components. A greatest distance of 0 means none.
    static GComp* CompareInspect_Private(const GComp* iReference, Cloud::GCloud* iCompared, double iOffset,
                                         double DistMax, int iProjMask, int iMode, General::Thermometer* iThermo,
                                         Cloud::GCloud* oProjectionCloud, Cloud::GCloud* oDeviationCloud,
                                         int iSharpEdges, Math::Algebra::GVector3* Direction, double iMaxCosVal);
};

}  // namespace kyl::Data
