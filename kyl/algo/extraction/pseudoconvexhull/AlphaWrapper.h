// Carves a tetrahedrization around a mesh: the engine of PseudoConvexHullMesh, whose input tells what the values mean.
#pragma once

#include "kyl/algo/extraction/pseudoconvexhull/CarvingWrapper.h"
#include "kyl/data/cloud/PointCloud.h"

namespace kyl::Algo::Extraction::Details {

class AlphaWrapper final : public CarvingWrapper {
public:
    // The cloud holds the vertices of the mesh; it is only kept.
    AlphaWrapper(GPolyVolum* volume, double alpha, double offset, bool useMeshOrientation, int maxNumberOfFaces,
                 bool repairPinching, const Mesh& mesh, const PointCloud& cloud, Thermometer* thermometer);

    bool IsTetraIntersectMesh(const GTetrah* t) const;
    // The point of the mesh nearest to the circumcentre of the face's tetrahedron, moved towards that by the offset; or
    // along the normal, if the circumcentre lies on the mesh. False when there is none; with useOrientation, also when
    // the circumcentre lies behind the mesh.
    bool IntersectionLineMeshInTetra(const GTetFace& face, bool useOrientation, GPointDouble& point);

private:
    bool MeetsData(const GTetrah* t) const override { return IsTetraIntersectMesh(t); }
    bool FindCarvingPoint(const GTetFace& face, GPointDouble& point) override;
    bool LiftRestrictions() override;

    bool m_UseMeshOrientation;
    Mesh m_Mesh;
    PointCloud m_Cloud;
};

}  // namespace kyl::Algo::Extraction::Details
