// GPolyhedron::CurvatureGetTable as the library itself calls it.
#pragma once

#include <initializer_list>
#include <vector>

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/query/Curvature.h"

namespace kyl::Data::Surface {

struct CurvatureRequest {
    int Type;  // see CurvatureType
    Collection::TableCluster* Table;
    int Smoothing = CurvatureSmoothing::None;
};

// Fills the tables, by the indices of the vertices, from one estimate. False on failure.
inline bool GetCurvatures(GPolyhedron& mesh, std::initializer_list<CurvatureRequest> requests,
                          General::Thermometer* progress) {
    std::vector<int> types, smoothings;
    std::vector<Collection::TableCluster*> tables;
    for (const CurvatureRequest& request : requests) {
        types.push_back(request.Type);
        tables.push_back(request.Table);
        smoothings.push_back(request.Smoothing);
    }
    return mesh.CurvatureGetTable(int(types.size()), types.data(), tables.data(), smoothings.data(),
                                  /*lowerBounds=*/nullptr, /*upperBounds=*/nullptr, /*clampedCounts=*/nullptr,
                                  /*extra=*/nullptr, progress) == CurvatureResult::Done;
}

}  // namespace kyl::Data::Surface
