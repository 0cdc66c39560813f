// Two k-d trees hold the positions of the cameras, one for images taken along the trajectory and one for single images.
// To thin images out, those taken at the same time go or stay together: they stay when the scanner has moved or turned
// far enough since the last ones that did.
#include "kyl/scanner/trajectory/ImageTrajectoryTool.h"

#include <algorithm>
#include <compare>
#include <numbers>

#include "kyl/algo/intersection/Camera.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/partition/KDTree.h"
#include "kyl/platform/Log.h"
#include "kyl/texture/KylTextureMap.h"

namespace kyl::Scanner {

namespace {

using namespace Partition::Octree3D;
using Texture::KylTextureMap;
using Node = ImageTrajectoryTool::Node;

// Turns the estimated surroundings into the distance between kept images in VariableDecimate().
constexpr double DensityPerSurrounding = 3.0;
constexpr const char* WrongParameters = "Cannot perform image decimation, wrong parameters (density {}, angle {}";

GPointDouble PositionOf(const KylTextureMap& map) { return map.GetExternalParams().GetPosition(); }

// A strict order, also for what is no number.
bool IsLess(double a, double b) { return std::weak_order(a, b) < 0; }

// Stable, so images of the same time keep the order in which they were added.
void SortByTime(std::vector<Node>& nodes) { std::ranges::stable_sort(nodes, IsLess, &Node::time); }

template <class Images>
void SortByDistance(Images& images, const GPointDouble& from) {
    // Squared distances give the same order without a root. The pointers are dereferenced, so none
    // may be null.
    std::ranges::stable_sort(images, IsLess,
                             [&](const KylTextureMap* map) { return (PositionOf(*map) - from).SquareLength(); });
}

// Adds to what the list already holds; emptying it is up to the caller. Nodes without a texture
// are passed over.
void AppendCopies(const std::vector<Node>& nodes, ImageTrajectoryTool::Images& copies) {
    copies.Reserve(copies.size() + std::uint32_t(nodes.size()));
    for (const Node& node : nodes) {
        if (!node.texture) continue;
        KylTextureMap* const copy = node.texture->GetCopy();
        if (!copy) throw std::bad_alloc();
        copies.Add(copy);
    }
}

// The images of one kind, by the positions of their cameras.
class CameraTree {
public:
    explicit CameraTree(const std::vector<Node>& images) {
        std::vector<GPointDouble> positions;
        for (const Node& image : images) {
            // An image without a texture or a usable position can't be found by place. It stays in
            // the tool's own list but not in the tree.
            if (!image.texture || !PositionOf(*image.texture).IsValid()) continue;
            // Both lists grow together, since the tree answers with an index into the positions
            // that must also fit m_Images.
            m_Images.push_back(image);
            positions.push_back(PositionOf(*image.texture));
        }
        m_Tree = KDTree(positions);
    }

    void AppendNearest(const GPointDouble& point, unsigned count, std::vector<Node>& images) const {
        // There can't be more results than images: asking for 5 among 3 gives 3.
        KNNResultSet found(std::min(count, unsigned(m_Images.size())));
        m_Tree.KnnSearch(point, found, false);
        for (const KNNResult& result : found.GetResults()) images.push_back(m_Images[result.Index]);
    }
    void AppendWithin(const GPointDouble& centre, double radius, std::vector<Node>& images) const {
        RadiusResultSet found(radius);
        m_Tree.RadiusSearch(centre, found, false);
        for (const KNNResult& result : found.Results) images.push_back(m_Images[result.Index]);
    }

private:
    std::vector<Node> m_Images;
    KDTree m_Tree;
};

}  // namespace

// The trajectory images come first and the single images second, as Initialize() fills them.
struct ImageTrajectoryTool::Index {
    CameraTree Trees[2];
};

// ---- Building

ImageTrajectoryTool::ImageTrajectoryTool() = default;

// Only stores its arguments. The trees and the trajectory are made ready by Initialize(), which
// has to come before a query.
ImageTrajectoryTool::ImageTrajectoryTool(const Trajectory& trajectory, int clusterSize)
    : m_ClusterSize(clusterSize), m_Trajectory(trajectory) {}

// Takes over the two lists of images only. The copy has no trees and not the other's trajectory,
// so it needs SetTrajectory() and Initialize() of its own.
ImageTrajectoryTool::ImageTrajectoryTool(const ImageTrajectoryTool& other)
    : m_TrajectoryImages(other.m_TrajectoryImages), m_StandaloneImages(other.m_StandaloneImages) {}

ImageTrajectoryTool::~ImageTrajectoryTool() = default;

void ImageTrajectoryTool::AddImageData(KylTextureMap* texture, double time, bool isTrajectoryImage, GBBox box) {
    (isTrajectoryImage ? m_TrajectoryImages : m_StandaloneImages).push_back({texture, time, box});
    // The trees hold copies of the nodes and would miss the new image. Each call after
    // Initialize() builds both anew, so it is cheaper to add all images first.
    if (m_Index) Initialize();
}

void ImageTrajectoryTool::Initialize() {
    // Replaces both trees at once, from the lists as they are now. Must run again whenever a list
    // changes.
    m_Index.reset(new Index{{CameraTree(m_TrajectoryImages), CameraTree(m_StandaloneImages)}});
    m_Trajectory.Initialize();
}

// The trees depend on the images alone and stay as they are.
void ImageTrajectoryTool::SetTrajectory(const Trajectory& trajectory) {
    m_Trajectory = trajectory;
    m_Trajectory.Initialize();
}

void ImageTrajectoryTool::GetAllImages(Images& copies) const {
    AppendCopies(m_TrajectoryImages, copies);
    AppendCopies(m_StandaloneImages, copies);
}

// ---- Queries

bool ImageTrajectoryTool::CheckIndex() const {
    // The query then ends with an error in the log and without results, not with an exception.
    if (!m_Index) Log::Error("Initialize() must be called before any query");
    return m_Index != nullptr;
}

void ImageTrajectoryTool::QueryKNN(const GPointDouble& point, unsigned k, Images& copies) const {
    copies.DeleteAllAndClear();
    if (!CheckIndex()) return;
    std::vector<Node> found;
    // Each tree gives up to k images, so the result may have up to 2k: with k = 5, 8 trajectory
    // images and 3 single ones give 8.
    for (const CameraTree& tree : m_Index->Trees) tree.AppendNearest(point, k, found);
    // Brings the results of the two trees into one order, by time and not by distance.
    SortByTime(found);
    AppendCopies(found, copies);
}

void ImageTrajectoryTool::QuerySphere(const GPointDouble& centre, double radius, Images& copies) const {
    copies.DeleteAllAndClear();
    if (!CheckIndex()) return;
    std::vector<Node> found;
    for (const CameraTree& tree : m_Index->Trees) tree.AppendWithin(centre, radius, found);
    AppendCopies(found, copies);
    // Sorts the copies and not the nodes, because AppendCopies() has already left out those
    // without a texture.
    SortByDistance(copies, centre);
}

void ImageTrajectoryTool::QueryBox(const GBBox& box, Images& copies) const {
    // Uses the sphere through the corners of the box: edges of 2, 2 and 1 have a diagonal of 3 and
    // so a radius of 1.5. Cameras outside the box but within the sphere are found as well.
    QuerySphere(box.GetCenter(), box.GetDiagonalLength() / 2.0, copies);
}

void ImageTrajectoryTool::ImprovedImageQuery(const GBBox& box, std::vector<KylTextureMap*>& images,
                                             double distance) const {
    // Unlike the other queries, this one keeps what is in the list and adds the textures
    // themselves, not copies. It asks what the cameras see and not where they are, so it goes
    // through all images.
    if (!CheckIndex()) return;
    for (const Node& image : m_StandaloneImages)
        if (image.texture && IsBoxVisibleByCamera(*image.texture, box, distance, image.box))
            images.push_back(image.texture);
    // A trajectory image is tested without a box of its own, so for projections other than the two
    // flat ones the distance decides.
    for (const Node& image : m_TrajectoryImages)
        if (image.texture && IsBoxVisibleByCamera(*image.texture, box, distance, {})) images.push_back(image.texture);
    // Sorts the whole list, including the entries the caller brought along.
    SortByDistance(images, box.GetCenter());
}

// ---- Thinning

// A trajectory that can't be asked would seem to stand still, and all but the first images would go.
bool ImageTrajectoryTool::CanDecimate() const {
    if (m_TrajectoryImages.empty()) Log::Warn("Cannot perform image decimation, look up table is empty");
    // The first cluster exists only if there is an image, and KeepClusters() relies on that.
    return !m_TrajectoryImages.empty() && m_Trajectory.CanBeAsked() && m_ClusterSize >= 1;
}

// Walks through the images in order of time and compares each cluster with the last one kept, not
// with its predecessor, so that many small moves add up. Leaves the remaining images sorted by
// time.
void ImageTrajectoryTool::KeepClusters(const std::function<double(double)>& densityAt, double angle) {
    SortByTime(m_TrajectoryImages);
    std::vector<std::span<const Node>> clusters;
    // After sorting, equal times are neighbours, and a cluster ends at the first later time: 1, 1,
    // 2 give clusters of 2 and 1. The spans point into m_TrajectoryImages, which must not change
    // before the loop below is done.
    for (const Node* first = begin(); first != end(); first += clusters.back().size())
        clusters.emplace_back(first, std::find_if(first, static_cast<const Node*>(end()),
                                                  [&](const Node& node) { return IsLess(first->time, node.time); }));
    Log::Debug("Starting decimation on {} cluster(s)", clusters.size());

    std::vector<Node> kept;
    Matrix3x4 reference;
    for (const std::span<const Node> cluster : clusters) {
        const double time = cluster.front().time;
        const Matrix3x4 pose = m_Trajectory.EstimatePose(time);
        // With a density of 2, a cluster 1.5 from the last kept one is dropped, and the next at
        // 2.5 stays. A larger value thus keeps fewer images.
        const bool hasMoved = (pose.t - reference.t).Length() >= densityAt(time);
        // Compares the third axes of the two poses. The angle is in radians: at pi / 3 the limit
        // is 0.5. Because of the absolute value a half turn counts as none, and an angle above pi
        // / 2 is never reached.
        const bool hasTurned = std::abs(Dot(pose.Column(2), reference.Column(2))) <= std::cos(angle);
        // The first cluster always stays, as there is nothing to compare it with; the initial
        // reference has no effect.
        if (!kept.empty() && !hasMoved && !hasTurned) continue;
        for (const Node& image : cluster) kept.push_back({image.texture, time, {}});
        // Moves on only with a kept cluster; otherwise a slow scanner would never seem to get far
        // enough.
        reference = pose;
    }
    // Read from the spans before the list they point into is replaced.
    m_ClusterSize = int(clusters.front().size());
    m_TrajectoryImages = std::move(kept);
    // The trees still hold the dropped images and have to be built anew, if there were any.
    if (m_Index) Initialize();
    Log::Debug("Decimation finished : {} cluster(s) remaining", m_TrajectoryImages.size() / std::size_t(m_ClusterSize));
}

void ImageTrajectoryTool::Decimate(double density, double angle) {
    // The negated test also refuses what isn't a number.
    if (!(density >= 0.0 && angle >= 0.0)) return Log::Warn(WrongParameters, density, angle);
    // A density of 0 is accepted without a warning but leaves the images as they are.
    if (CanDecimate() && density > 0.0) KeepClusters([&](double) { return density; }, angle);
}

void ImageTrajectoryTool::VariableDecimate(double minimum, double maximum, double angle) {
    if (!(minimum >= 0.0 && maximum >= 0.0 && angle >= 0.0)) return Log::Warn(WrongParameters, minimum, maximum, angle);
    const auto densityAt = [&](double time) {
        // With limits of 1 and 2, surroundings of 0.5 give 1.5 and surroundings of 4 give 2. An
        // estimate that isn't a number gives the minimum, because std::max() then returns its
        // first argument.
        return std::min(maximum, std::max(minimum, DensityPerSurrounding * m_Trajectory.EstimateSurrounding(time)));
    };
    if (CanDecimate() && minimum > 0.0 && maximum > 0.0) KeepClusters(densityAt, angle);
}

// ---- Visibility

bool IsBoxVisibleByCamera(const KylTextureMap& texture, const GBBox& box, double distance,
                          std::optional<GBBox> imageBox) {
    using Texture::ProjectionType;
    // These two have a view volume to test the box against. Other projections fall back on boxes,
    // and there the image's own box, if valid, goes before the distance.
    if (texture.Projection == ProjectionType::Perspective || texture.Projection == ProjectionType::Orthographic)
        return Algo::Intersection::Camera(texture, distance).IsVisible(box);
    if (imageBox && imageBox->IsValid()) return box.Intersects(*imageBox, false);
    // Half the edge of a cube around the camera: a distance of 10 reaches about 14.14 along each
    // axis.
    const GVector3 reach = GVector3(1.0, 1.0, 1.0) * (distance * std::numbers::sqrt2);
    return box.Intersects(GBBox(PositionOf(texture) - reach, PositionOf(texture) + reach), false);
}

std::vector<Mesh> UpdateVisibilityTable(const std::vector<Mesh>& meshes, const std::vector<KylTextureMap*>& textures,
                                        double distance) {
    std::vector<Mesh> visible;
    for (const Mesh& mesh : meshes) {
        // A mesh without triangles is never visible, and no box is computed for it.
        if (mesh.Convert().Triangles.empty()) continue;
        const GBBox box = mesh.ComputeBoundingBox();
        const auto sees = [&](const KylTextureMap* map) {
            return map && IsBoxVisibleByCamera(*map, box, distance, {});
        };
        // Stops at the first texture that sees the mesh, so each mesh is listed at most once, in
        // the order given.
        if (std::ranges::any_of(textures, sees)) visible.push_back(mesh);
    }
    return visible;
}

std::vector<Mesh> UpdateVisibilityTable(const std::vector<Mesh>& meshes, const Mesh& texturedMesh, double distance) {
    std::vector<KylTextureMap*> maps;
    for (Texture::KylTexture* const texture : texturedMesh.Convert().Textures)
        if (auto* const map = dynamic_cast<KylTextureMap*>(texture)) maps.push_back(map);
    return UpdateVisibilityTable(meshes, maps, distance);
}

}  // namespace kyl::Scanner
