// Selects the points of a tunnel's lining with the help of a coarse mesh of it, in GCloud::ApplySelectionProcedure.
//
// The leaves of the cloud's octree need their normals and representatives. The vertices of the mesh get iS3_Normals.
// One object serves one walk.
#pragma once

#include <memory>
#include <vector>

#include "kyl/partition/selection/Select.h"
#include "kyl/partition/selection/triangle/SelPrcTriPnt.h"
#include "kyl/platform/Progress.h"
#include "kyl/platform/table/TableCluster.h"

namespace kyl::Partition::Octree3D {
class VoxBaseMulti;
}

namespace kyl::Algo::TunnelExtractor_V1 {

class SelPrcTunnelExtractFinalCloud : public Partition::Selection::SelectProc3D {
public:
    // The distance is how far the wall is expected from the mesh; the vertex count that of a ring of the mesh.
    SelPrcTunnelExtractFinalCloud(GPolyhedron& mesh, double distance, unsigned meanVertexCount,
                                  const Partition::Octree3D::VoxBaseMulti& cloudOctree, std::size_t pointCount,
                                  Thermometer* progress);

    Partition::Selection::SelProc_VoxSelectedOutput VoxSelected(Partition::Octree3D::VoxOcExplo3D* cell);
    Partition::Selection::SelProc_CompSelectedOutput CompSelected(void* point, const Data::Cloud::GCloudSubset* subset,
                                                                  Partition::Selection::SelectedComp*);

private:
    struct Foot {  // on the mesh
        Triangle* On = nullptr;
        GPointDouble Point;
        double Weights[3] = {};
    };

    Foot footOf(const GPointDouble& point);  // on no triangle when the mesh has none
    Partition::Selection::SelProc_VoxSelectedOutput judgeLeaf(Partition::Octree3D::VoxOcExplo3D& cell, const Foot& foot,
                                                              double gap) const;
    GVector3 normalAround(const GPointDouble& point);  // null without enough neighbours
    bool processIntermediateVoxel(const GVector3& normal, const Foot& foot);

    double m_Distance;
    double m_AngularStep;  // between neighbouring triangles of a ring
    const Partition::Octree3D::VoxBaseMulti* m_CloudOctree;
    Partition::Octree3D::VoxOcExplo3D m_MeshRoot;
    Partition::Selection::SelPrcTriPnt3 m_NearestSelection;
    Partition::Selection::SelectedList m_Found;          // working memory
    std::unique_ptr<General::ThermProgress> m_Progress;  // which can't be moved itself
};

}  // namespace kyl::Algo::TunnelExtractor_V1
