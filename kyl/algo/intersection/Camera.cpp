// Frustum culling by separating planes: a box is out of view when it lies beyond a face of the pyramid, or the pyramid
// beyond a face of the box. Planes that only pairs of edges span aren't tried.
#include "kyl/algo/intersection/Camera.h"

#include <algorithm>

#include "kyl/algo/toolbox/BBoxToolbox.h"
#include "kyl/texture/KylTextureMap.h"

namespace kyl::Algo::Intersection {

using Texture::CamExternalParams;
using Texture::ProjectionType;
using Rectangle = std::array<GPointDouble, 4>;

namespace {

// The camera looks along its own negative z axis, hence -depth. The order of the corners is that
// of FarCorners, on which the faces in MakeFrustum rely.
Rectangle RectangleAt(const CamExternalParams& pose, double depth, double width, double height) {
    const auto corner = [&](double x, double y) {
        return pose.GetPosition() + pose.GetOrientation() * GVector3(x * width, y * height, -depth);
    };
    return {corner(-0.5, 0.5), corner(0.5, 0.5), corner(-0.5, -0.5), corner(0.5, -0.5)};
}

CameraFrustum MakeFrustum(const CamExternalParams& pose, const Rectangle& far) {
    const GPointDouble& apex = pose.GetPosition();
    // Only the first plane is set here, the one through the apex that shuts out what lies behind
    // the camera; the loop below fills in the other five.
    CameraFrustum frustum{.Normals = {(pose.GetOrientation() * -GVector3::ZDir).Normalized()},
                          .PlanePoints = {apex},
                          .Apex = apex,
                          .FarCorners = far};
    // Right, top, left, bottom and far side. The winding needn't be consistent, as the normals are
    // turned inwards afterwards.
    const GPointDouble faces[5][3] = {{apex, far[1], far[3]},
                                      {apex, far[0], far[1]},
                                      {apex, far[2], far[0]},
                                      {apex, far[3], far[2]},
                                      {far[3], far[2], far[1]}};
    for (int i = 0; i < 5; ++i) {
        const auto& [a, b, c] = faces[i];
        frustum.Normals[i + 1] = GVector3(a, b, c, true);
        frustum.PlanePoints[i + 1] = (a + b + c) / 3.0;
    }
    // The mean of the five corners is inside the pyramid, at four fifths of its depth: 8 in front
    // of the apex for a depth of 10. So a normal that points away from it points outwards.
    const GPointDouble inside = (apex + far[0] + far[1] + far[2] + far[3]) / 5.0;
    for (int i = 0; i < 6; ++i)
        if (Dot(inside - frustum.PlanePoints[i], frustum.Normals[i]) < 0.0) frustum.Normals[i] = -frustum.Normals[i];
    return frustum;
}

bool MayMeet(const CameraFrustum& frustum, const GBBox& box) {
    const std::array<GPointDouble, 8> corners = BBoxToolbox::GetCorners(box);
    for (int i = 0; i < 6; ++i) {
        const auto isOut = [&](const GPointDouble& p) {
            return Dot(p - frustum.PlanePoints[i], frustum.Normals[i]) < 0.0;
        };
        // All eight corners must be beyond the same plane. A box around the whole pyramid has
        // corners beyond several planes, yet must pass.
        if (std::ranges::all_of(corners, isOut)) return false;
    }
    // The faces of the box are parallel to the axes, so testing them comes down to comparing it
    // with the box around the pyramid, which its five corners span.
    GBBox around(frustum.Apex, frustum.Apex);
    for (const GPointDouble& corner : frustum.FarCorners) around.Update(corner);
    return box.Intersects(around, false);
}

}  // namespace

// With any other projection m_Volume keeps its default, an empty frustum, which IsVisible takes as
// the sign to throw.
Camera::Camera(const Texture::KylTextureMap& map, double depth) : m_Map(&map), m_Depth(depth) {
    const Texture::CamInternalParams& lens = map.GetInternalParams();
    const CamExternalParams& pose = map.GetExternalParams();
    if (map.Projection == ProjectionType::Perspective) {
        // A FocalY of 0 means that FocalX holds for both directions.
        const double focalY = lens.FocalY != 0.0 ? lens.FocalY : lens.FocalX;
        // By similar triangles, a sensor 4 wide behind a focal length of 2 sees a width of 4 * 10
        // / 2 = 20 at depth 10.
        m_Volume = MakeFrustum(pose, RectangleAt(pose, m_Depth, lens.SensorWidth * m_Depth / lens.FocalX,
                                                 lens.SensorHeight * m_Depth / focalY));
    } else if (map.Projection == ProjectionType::Orthographic) {
        // The view is equally wide at each depth, so its corners at the camera and at m_Depth
        // bound it. If it is tilted against the axes, this box is larger than the view and lets
        // more pass.
        GBBox& box = m_Volume.emplace<GBBox>();
        for (const double at : {m_Depth, 0.0})
            for (const GPointDouble& corner : RectangleAt(pose, at, lens.SensorWidth, lens.SensorHeight))
                box.Update(corner);
    }
}

bool Camera::IsVisible(const GBBox& box) const {
    const bool isPerspective = m_Map->Projection == ProjectionType::Perspective;
    if (isPerspective != std::holds_alternative<CameraFrustum>(m_Volume)) throw std::bad_variant_access();
    return isPerspective ? MayMeet(std::get<CameraFrustum>(m_Volume), box)
                         : box.Intersects(std::get<GBBox>(m_Volume), false);
}

}  // namespace kyl::Algo::Intersection
