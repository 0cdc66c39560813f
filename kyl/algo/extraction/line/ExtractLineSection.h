// Follows a linear structure through a cloud from a seed, around its corners: a kerb, a cable, the section of a wall.
//
//     ExtractLineSection::InOut scan{&cloud};
//     const auto [kerb, code] = ExtractLineSection::Compute({.SeedPoint = &picked, .Width = 0.1, .CornerMode = 1},
//     scan);
//
// The line must show as a thin band of points. In the scan of a whole road a kerb is none: keep the points of its face
// first, as the guide shows. Each segment is fitted as by ExtractLineFromCloud. The chain turns about the vertical
// only, by up to 135 degrees at a corner; it doesn't go on along a vertical line.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/feature/fitted/FLine.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/Fwd.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Extraction {

struct ExtractLineSection {
    struct Corners {
        enum : std::int32_t {
            AsFitted = 0,
            // Neighbours are lengthened to where they cross, or else get a segment between them. 2 does the same.
            Completed = 1,
        };
    };
    struct Input {
        const GPointDouble* SeedPoint = nullptr;  // required
        double Width = 0.0;                       // the diameter of the search; above 0
        double Spare = 1.0;                       // not read
        // Of the steps of a segment's fit; below 0: the width. A line is followed around a bend with steps of up to 0.4
        // times the root of (width x radius of the bend); with longer ones it ends there.
        double Length = -1.0;
        double Step = -1.0;  // how far to look beyond an end, less an eighth of the length; below 0: twice the width
        std::int32_t CornerMode = Corners::AsFitted;
        bool Recentre = false;  // works on a clone around the origin
        Thermometer* ProgressBar = nullptr;
    };
    struct InOut {
        // Required. It ends with the points that it had, but lacks some meanwhile: no other thread may use it. When it
        // is recentred, the handle gets the clone instead, moved back.
        PointCloud* Cloud = nullptr;
    };
    struct Output {
        std::vector<PointCloud> SectionClouds;  // of each segment
        PointCloud RemainingPoints;
        PointCloud SectionPoints;  // all others: those along the segments, before the corners were completed
        std::vector<Data::Feature::FLine> Lines;
        Multiline Polyline;  // through the start of the first, and the end of each
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        NotALine = 2,          // this and the next three tell of the first segment
        InvalidParameter = 3,  // or an empty cloud
        NotEnoughPointsNearSeed = 4,
        LineNotFound = 5,
        ExceptionRaised = 6,  // or a requested stop
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam, InOut& ioParam);
};

}  // namespace kyl::Algo::Extraction
