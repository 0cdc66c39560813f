// The photographs of a mobile scan: which were taken near a place, which see it, and which are needed at all.
//
//     ImageTrajectoryTool tool(trajectory, 1);
//     for (auto& [map, time] : photographs) tool.AddImageData(&map, time, true, {});
//     tool.Decimate(2.0, 0.5);
//     tool.Initialize();
//     tool.ImprovedImageQuery(box, images, 30.0);
//
// Trajectory images were taken on the way, and may be thinned out. Standalone images stay, and may have a box of what
// they show. Threads may query one tool together, as long as none changes it.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "kyl/data/primitive/GBBox.h"
#include "kyl/Fwd.h"
#include "kyl/platform/table/TableSimple.h"
#include "kyl/scanner/trajectory/Trajectory.h"

namespace kyl::Texture {
class KylTextureMap;
}

namespace kyl::Scanner {

class ImageTrajectoryTool {
public:
    using KylTextureMap = Texture::KylTextureMap;
    using Images = Collection::TableSimpleOf<KylTextureMap>;

    struct Node {
        KylTextureMap* texture = nullptr;  // borrowed: it must outlive the tool. No query finds a null one
        double time = 0.0;                 // as the trajectory counts it
        GBBox box;                         // may be empty
    };

    ImageTrajectoryTool();
    ImageTrajectoryTool(const Trajectory& trajectory, int clusterSize);
    ImageTrajectoryTool(const ImageTrajectoryTool& other);  // only the images: without index and trajectory
    ImageTrajectoryTool& operator=(const ImageTrajectoryTool&) = delete;
    ~ImageTrajectoryTool();

    // ---- Building. After Initialize, each further image builds the index anew.
    void AddImageData(KylTextureMap* texture, double time, bool isTrajectoryImage, GBBox box);
    void Initialize();                                       // indexes the cameras, and initializes the trajectory
    void SetTrajectory(const Trajectory& trajectory);        // keeps an initialized copy
    void SetClusterSize(int size) { m_ClusterSize = size; }  // how many images are taken at one time

    unsigned GetImageClusterSize() const { return unsigned(m_ClusterSize); }
    unsigned GetTotalImageNumber() const { return unsigned(m_TrajectoryImages.size() + m_StandaloneImages.size()); }
    Node* begin() { return m_TrajectoryImages.data(); }
    Node* end() { return begin() + m_TrajectoryImages.size(); }
    void GetAllImages(Images& copies) const;  // appends, the trajectory images first; the copies are the caller's

    // ---- Queries. Before Initialize they log an error and find nothing.
    // These three delete the images that the table holds, and fill it with copies, which are the caller's.
    void QueryKNN(const GPointDouble& point, unsigned k, Images& copies) const;  // the k nearest of each kind, by time
    void QuerySphere(const GPointDouble& centre, double radius, Images& copies) const;  // the nearest first
    void QueryBox(const GBBox& box, Images& copies) const;                              // by the sphere around it
    // Appends the images themselves that pass IsBoxVisibleByCamera, and sorts all by their distance from the box's
    // centre.
    void ImprovedImageQuery(const GBBox& box, std::vector<KylTextureMap*>& images, double distance) const;

    // ---- Thinning the trajectory images. Those of one time stay or go together. They stay when they are the first, or
    // when, since the last that stayed, the scanner has moved by the density or its z axis has turned by the angle, in
    // radians and up to a right angle. Afterwards they are in order of time, their boxes are empty, and the cluster
    // size is the number of the first ones. Nothing changes for negative numbers, which are logged, for a distance of
    // 0, a cluster size below 1, and unless the trajectory is initialized and has two poses.
    void Decimate(double density, double angle);
    // The density is three times the trajectory's surrounding, within the bounds.
    void VariableDecimate(double minimum, double maximum, double angle);

private:
    struct Index;

    bool CheckIndex() const;
    bool CanDecimate() const;
    void KeepClusters(const std::function<double(double time)>& densityAt, double angle);

    std::vector<Node> m_TrajectoryImages, m_StandaloneImages;
    std::unique_ptr<Index> m_Index;  // null until Initialize
    int m_ClusterSize = 1;
    Trajectory m_Trajectory;  // without poses unless one was given
};

// Whether the box may be in view, up to a distance. Panoramas and fisheyes see their image box, if that is given and
// not empty, or else a cube around the camera, with a half side of sqrt(2) times the distance.
bool IsBoxVisibleByCamera(const Texture::KylTextureMap& texture, const GBBox& box, double distance,
                          std::optional<GBBox> imageBox);

// The meshes with triangles whose boxes any of the images may see, in their order; as handles to the same meshes.
std::vector<Mesh> UpdateVisibilityTable(const std::vector<Mesh>& meshes,
                                        const std::vector<Texture::KylTextureMap*>& textures, double distance);
// The same for the texture maps of a mesh.
std::vector<Mesh> UpdateVisibilityTable(const std::vector<Mesh>& meshes, const Mesh& texturedMesh, double distance);

}  // namespace kyl::Scanner
