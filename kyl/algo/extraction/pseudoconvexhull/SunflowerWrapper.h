// Carves a tetrahedrization around a cloud: the engine of PseudoConvexHullCloud, whose input tells what the values
// mean.
#pragma once

#include <memory>

#include "kyl/algo/extraction/pseudoconvexhull/CarvingWrapper.h"
#include "kyl/data/cloud/PointCloud.h"

namespace kyl::Partition::Octree3D {
class VoxBaseMulti;
}

namespace kyl::Algo::Extraction::Details {

class PointBoxes;

class SunflowerWrapper final : public CarvingWrapper {
public:
    // The octree is that of the cloud, and is borrowed.
    SunflowerWrapper(GPolyVolum* volume, double alpha, double offset, double offsetFactor, int maxNumberOfFaces,
                     bool repairPinching, bool removeQuasiEmptyTetra, const PointCloud& cloud,
                     const Partition::Octree3D::VoxBaseMulti* octree, Thermometer* thermometer);
    ~SunflowerWrapper();

    bool IsTetraIntersectPointCloud(const GTetrah* t) const;  // a point is in it, or nearer than offset * offsetFactor
    bool TetraHadAlmostPoint(GTetrah* t) const;               // a point is in it, or on its faces

    // Where the ray from p to the closest point of the cloud first passes a point within the offset. Only the
    // "sunflower" of the closest point counts: those within offset * sqrt(3) of it. False when there is none.
    bool ProjectPointOnPointCloudUsingSunflowers(const GPointDouble& p, GPointDouble& out);
    // The projection of the circumcentre of the face's tetrahedron, moved back towards it by the offset.
    bool IntersectionLineCloudInTetra(const GTetFace& face, GPointDouble& out);

    // Carves the tetrahedra without a point that hang by one face at most, and those that then do.
    void RemoveQuasiEmptyTetra();

private:
    bool MeetsData(const GTetrah* t) const override { return IsTetraIntersectPointCloud(t); }
    bool HoldsData(GTetrah* t) const override { return TetraHadAlmostPoint(t); }
    bool FindCarvingPoint(const GTetFace& face, GPointDouble& point) override {
        return IntersectionLineCloudInTetra(face, point);
    }
    void Trim() override {
        if (m_RemoveQuasiEmptyTetra) RemoveQuasiEmptyTetra();
    }

    double m_OffsetFactor;
    bool m_RemoveQuasiEmptyTetra;
    PointCloud m_Cloud;  // keeps the points that lie in the boxes
    std::unique_ptr<const PointBoxes> m_Points;
};

}  // namespace kyl::Algo::Extraction::Details
