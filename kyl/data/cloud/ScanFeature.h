// What a scanner knew about its points, and where a subset of a cloud keeps it.
#pragma once

namespace kyl::Data::Cloud {

enum class ScanFeature { Direction = 1, Position = 2, AnyDirection = 3 };

enum class ScanFeatureStorage {
    None = 0,
    Stripes = 1,
    Tiles = 2,
    Patches = 3,
    ExtraData = 4,  // one direction for each point
};

}  // namespace kyl::Data::Cloud
