// Measures a cloud against the outline of a flat feature, and tells on which side and section of it each point lies.
//
// The feature is a circle, a cylinder (by its base circle), a round or a square slot, or a regular polygon. Its outline
// is a polyline, whose segments make up four sides by the way they run. Each side is cut into sections of about equal
// length. A circle has two sides only, the halves along and against X, each with both numbers of sections together.
//
// Distances are taken in space, to the nearest point of that polyline. They are negative for points inside or on it, as
// seen along the feature's normal.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/platform/Result.h"

namespace kyl::Data::Feature {
class GFeature;
}

namespace kyl::Algo::Analysis {

struct SideInfo {
    std::uint32_t First = 0, Last = 0;  // the vertices of the outline where it begins and ends; it may pass vertex 0
    double Length = 0.0;                // 0: the outline has no such side, and its sections mean nothing
    std::vector<std::vector<std::uint32_t>> Sections;  // their segments, by the vertices that these start at
};

struct SideDistances {  // all in the order of the cloud
    Data::Cloud::PointCloud Points;
    std::vector<double> Distances;
    std::vector<std::int32_t> SegmentIndices;  // of the outline
    std::vector<std::int32_t> SectionIndices;  // of the side
};

struct ComputeSignedDistanceToFeature {
    struct Side {  // how its segments run. "Along X" is within 2.6 degrees for slots, and 60 for polygons.
        enum : std::uint8_t { AlongY = 0, AgainstY = 1, AlongX = 2, AgainstX = 3 };
    };
    struct Keep {
        enum : std::uint8_t { All = 0, Inside = 1, Outside = 2 };
    };
    struct Input {
        const Data::Feature::GFeature& Feature;
        const Data::Cloud::PointCloud& Cloud;  // points that aren't finite are in no output
        std::uint8_t SideSelection = Keep::All;
        std::uint32_t NumberOfSectionsX = 1;  // of each of the two sides that run along X
        std::uint32_t NumberOfSectionsY = 1;
        double Tolerance = 0.0;  // of the outline from the feature; 0 or less: a tenth of its smaller half size
        General::Thermometer* ProgressBar = nullptr;
    };
    struct Output {  // arrays go by Side
        std::array<SideDistances, 4> NegativeSides;
        std::array<SideDistances, 4> PositiveSides;
        Data::Line::Multiline Outline;  // closed
        std::array<SideInfo, 4> Sides;
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        NotEnoughPoints = 1,  // fewer than three
        FeatureNotInitialized = 2,
        UnsupportedFeature = 3,
        NoSections = 4,       // one of the numbers is 0
        UnexpectedError = 6,  // also for a feature that is too small to have an outline
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Analysis
