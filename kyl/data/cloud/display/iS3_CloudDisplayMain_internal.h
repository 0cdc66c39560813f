// The level of detail of a cloud in a view: how many points each leaf of its octree needs, so that they lie about so
// many pixels apart in the window.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "kyl/partition/VoxOcExplo3D.h"

namespace kyl::Graphics {
class Camera;
class GCompSelClippingPlane;
}  // namespace kyl::Graphics

namespace kyl::Data::Cloud {

// A cell in view.
struct iS3_CloudDisplayExplore {
    Partition::Octree3D::VoxOcExplo3D Cell;  // its score is the depth of its far side
    std::uint32_t Portion = 0;               // the points that it shall show
    unsigned Flags = 0;                      // a bit for each side of the view that it lies wholly within
};

class iS3_CloudDisplayMain {
public:
    using Cells = std::vector<iS3_CloudDisplayExplore>;

    // The spacing is above 0. The planes are borrowed, and may be null.
    iS3_CloudDisplayMain(const Graphics::Camera& camera, double pixelSpacing,
                         const Graphics::GCompSelClippingPlane* clipping);

    // The leaves in view that get a point, in the order of the tree, whose counts must be up to date. The budget is
    // only the portion of the root: those of the leaves may add up to more.
    Cells GetSaturationVal(const Partition::Octree3D::VoxOcExplo3D& root, std::uint32_t budget) const;

private:
    struct Side {
        GVector3 Inwards;
        double HeightOfEye;
    };

    std::optional<iS3_CloudDisplayExplore> Judge(const Partition::Octree3D::VoxOcExplo3D& cell, unsigned flags) const;
    template <class Visit>
    void ForEachShownChild(const iS3_CloudDisplayExplore& parent, const Visit& visit) const;
    void AddLeaves(const iS3_CloudDisplayExplore& cell, Cells& leaves) const;

    GPointDouble m_Eye;
    GVector3 m_Direction;
    bool m_IsPerspective;
    std::vector<Side> m_Sides;  // of the volume that is seen
    double m_UnitPortion;       // of a cube with side 1; in perspective, at depth 1
    const Graphics::GCompSelClippingPlane* m_Clipping;
};

}  // namespace kyl::Data::Cloud
