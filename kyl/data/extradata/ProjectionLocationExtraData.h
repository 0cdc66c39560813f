// Where the vertex of a projected polyline lies on the mesh.
#pragma once

#include <cstdint>
#include <string>

#include "kyl/data/extradata/ExtraDataBase.h"
#include "kyl/Fwd.h"

namespace kyl::Algo::TriangleToolbox {

enum class LocationType : std::uint8_t { None, OnVertex, OnEdge, Inside };

struct InTriangleLocation {
    Data::Primitive::Triangle* Triangle = nullptr;  // null: the point isn't on a triangle
    LocationType Location = LocationType::None;
    std::uint8_t Index = 255;  // of the vertex or edge; 255: on neither
};

}  // namespace kyl::Algo::TriangleToolbox

namespace kyl::Data::ExtraData {

class PrimitiveExtraData;

class ProjectionLocationExtraData : public MeshExtraData<ProjectionLocationExtraData> {
public:
    ProjectionLocationExtraData() = default;
    explicit ProjectionLocationExtraData(const Algo::TriangleToolbox::InTriangleLocation& location)
        : Location(location) {}
    ProjectionLocationExtraData(const Math::Algebra::GPointDouble& point, Primitive::Triangle& triangle);

    static std::string GetStaticType() { return "__KylProjectionLocationExtraData"; }
    // Marks a point as not projected. The holder owns the record.
    static ProjectionLocationExtraData* AddDefaultProjectionLocation(PrimitiveExtraData& holder);

    Algo::TriangleToolbox::InTriangleLocation Location;
};

}  // namespace kyl::Data::ExtraData
