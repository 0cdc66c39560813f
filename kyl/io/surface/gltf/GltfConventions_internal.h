// How labels and deviations stand in a glTF document: what its writer and its reader agree on.
#pragma once

#include <cstdint>

namespace kyl::IO::Details::Gltf {

inline constexpr char Version[] = "2.0";
inline constexpr char Positions[] = "POSITION";
inline constexpr char TextureCoordinates[] = "TEXCOORD_0";  // v runs down the image; ours runs up

inline constexpr char Labels[] = "ZLM_ClassificationID";  // in the extras of a primitive: one for each triangle

inline constexpr char MetadataExtension[] = "EXT_structural_metadata";  // a primitive with it has both attributes
inline constexpr char DeviationValues[] = "_DEVIATION_VALUE";           // the accessor's bounds are the gradient range
inline constexpr char DeviationStatuses[] = "_DEVIATION_STATUS";
struct DeviationStatus {
    enum : std::uint32_t { Undefined = 0, Invalid = 1, Valid = 2 };
};

inline constexpr char FeaturesExtension[] = "EXT_mesh_features";
inline constexpr char FeatureIds[] = "_FEATURE_ID_0";

}  // namespace kyl::IO::Details::Gltf
