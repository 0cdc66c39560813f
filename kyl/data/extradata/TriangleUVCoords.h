// The texture coordinates of a triangle: a pair (u, v) for each of its corners.
#pragma once

#include <string>
#include <tuple>

#include "kyl/data/extradata/StoredMeshExtraData.h"
#include "kyl/math/Point2D.h"

namespace kyl::Data::ExtraData {

class TriangleUVCoords : public StoredMeshExtraData<TriangleUVCoords> {
public:
    static std::string GetStaticType() { return "__KylGTriangleUVCoords"; }

    // The corner is 0, 1 or 2. Coordinates are kept as floats.
    Math::Algebra::Point2D GetCoords(unsigned short corner) const {
        return {double(m_Coords[corner][0]), double(m_Coords[corner][1])};
    }
    void SetCoords(unsigned short corner, const Math::Algebra::Point2D& uv) {
        m_Coords[corner][0] = float(uv.x);
        m_Coords[corner][1] = float(uv.y);
    }

private:
    float m_Coords[3][2] = {};

public:
    static constexpr std::tuple Stored{&TriangleUVCoords::m_Coords};
};

}  // namespace kyl::Data::ExtraData
