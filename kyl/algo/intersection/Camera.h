// What the camera of a texture map may see, up to a depth: to sort out boxes before their contents are looked at.
//
//     const Camera camera(map, 50.0);
//     if (camera.IsVisible(tile)) ...
//
// The view is that of the sensor, centred on the axis; the distortion of the lens doesn't count.
#pragma once

#include <array>
#include <variant>

#include "kyl/data/primitive/GBBox.h"

namespace kyl::Texture {
class KylTextureMap;
}

namespace kyl::Algo::Intersection {

// A pyramid, in world coordinates.
struct CameraFrustum {
    // Six planes: that through the apex, the four sides, the far one. The normals have length 1 and point inwards.
    std::array<GVector3, 6> Normals;
    std::array<GPointDouble, 6> PlanePoints;
    GPointDouble Apex;
    std::array<GPointDouble, 4> FarCorners;  // in the image: top left, top right, bottom left, bottom right
};

class Camera {
public:
    Camera(const Texture::KylTextureMap& map, double depth);  // the map must outlive the camera

    // False only for a box that is out of view; one near an edge of the view may pass although it is. Throws
    // std::bad_variant_access unless the map is perspective or orthographic, and has stayed so.
    bool IsVisible(const GBBox& box) const;

private:
    const Texture::KylTextureMap* m_Map;
    std::variant<CameraFrustum, GBBox> m_Volume;  // of an orthographic view, the box around it
    double m_Depth;
};

}  // namespace kyl::Algo::Intersection
