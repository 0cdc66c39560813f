// Moves the corners of a chain of segments so that these follow their points more closely, and prefer to meet straight
// or at right angles.
//
//     LineSectionOptimisation chain(LineSection(cloud, sketch, 0.05), 1.0);
//     chain.Optimise(cloud, {0, 1, 2});
//
// It is a random search in steps of about 0.0005, made for clouds in metres. Its numbers are the same in every run, and
// so is the result, unless the limit of two seconds ends it.
#pragma once

#include <vector>

#include "kyl/algo/extraction/line/LineSection.h"

namespace kyl::Algo::Extraction {

struct LineSectionOptimisation : LineSection {
    LineSectionOptimisation(const LineSection& section, double angleWeight)
        : LineSection(section), AngleWeight(angleWeight) {}

    // The listed segments may move; the others keep their lines, along which a shared corner may slide. The free ends
    // of the chain move in x and y. All segments get their points from the cloud anew. Indices are below the number of
    // segments. Exceptions pass.
    void Optimise(const PointCloud& cloud, std::vector<unsigned> freeSegments);

    // The widths are multiplied by it for the search, and halved afterwards; without free segments they stay
    // multiplied.
    double WidthFactor = 2.0;
    double AngleWeight;  // of oblique corners against the distances of the points; at least 1 counts
};

}  // namespace kyl::Algo::Extraction
