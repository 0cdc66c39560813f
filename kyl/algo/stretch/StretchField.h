// Deforms a mesh smoothly: some vertices are given a motion, which then spreads to the others.
//
//     StretchField field(mesh);
//     StretchField::SetMotion(v, {0, 0, 1});
//     field.SetSeedState(v, true);
//     field.UpdateMotionFromNeighbors(100, StretchField::MFN_AverageMotion<true, true>, nullptr, nullptr);
//     field.ApplyMotion(false, false, nullptr);
//
// A single vertex that moves so becomes a needle, since means fall off steeply around it. For a hill, give
// UpdateMotionFromParents a kernel that falls off with the distance from the start.
//
// While it is attached, the field holds the Scratch pointers of the vertices, and nothing else may edit the mesh. Once
// it is released, the members that aren't static throw E_Exception, and the static ones must not be called. A field on
// an empty mesh is released from the start.
#pragma once

#include <vector>

#include "kyl/data/surface/Mesh.h"
#include "kyl/math/GVector3.h"
#include "kyl/platform/table/TableSimple.h"

namespace kyl::Algo::Stretch {

class StretchField {
public:
    using Vertices = Collection::TableSimpleOf<MeshVertex>;
    // Kernels return the new motion of a vertex. They run on the calling thread, and their exceptions pass.
    using NeighborKernel = GVector3 (*)(const MeshVertex& v, const Vertices& neighbours, bool isSeed, void* userData);
    using ParentKernel = GVector3 (*)(const MeshVertex& v, const Vertices& parents, double distance, void* userData);

    explicit StretchField(Mesh& mesh);  // deletes the vertices that no triangle uses
    ~StretchField();
    StretchField(const StretchField&) = delete;
    StretchField& operator=(const StretchField&) = delete;

    static const GVector3& GetMotion(const MeshVertex& v);  // null at first
    static void SetMotion(MeshVertex& v, const GVector3& motion);
    static GPointDouble GetDestination(const MeshVertex& v) { return v.Position + GetMotion(v); }
    static void SetDestination(MeshVertex& v, const GPointDouble& p) { SetMotion(v, p - v.Position); }
    // Either way, the front of UpdateMotionFromParents starts at the vertex.
    void SetSeedState(MeshVertex& v, bool seed);

    // Jacobi relaxation: each pass computes all motions from those of the pass before.
    void UpdateMotionFromNeighbors(unsigned iterations, NeighborKernel kernel, void* userData, Thermometer* progress);
    // A front from the vertices whose seed state was set, which keep their motions: each further layer is one edge
    // away, and the parents of a vertex are its neighbours in the layer before. 0 layers: all. The distance is the
    // shortest from the start along edges if asked for, else the largest float. Returns the number of layers done; the
    // empty one at the end counts.
    unsigned UpdateMotionFromParents(unsigned layers, ParentKernel kernel, void* userData, bool withDistance,
                                     Thermometer* progress);

    // Moves the vertices, and releases the field. removeInverted first takes out those whose triangles would turn over;
    // false when that fails. reorganize then flips edges for better triangles.
    bool ApplyMotion(bool removeInverted, bool reorganize, Thermometer* progress);
    void ReleasePolyhedron();

    // The mean motion of the others; with Blend, half that and half the vertex's own. Without others it keeps its own.
    template <bool Blend, bool KeepSeeds>
    static GVector3 MFN_AverageMotion(const MeshVertex& v, const Vertices& neighbours, bool isSeed, void*) {
        return KeepSeeds && isSeed ? GetMotion(v) : Average(v, neighbours, Blend);
    }
    template <bool Blend>
    static GVector3 MFP_AverageMotion(const MeshVertex& v, const Vertices& parents, double, void*) {
        return Average(v, parents, Blend);
    }

private:
    struct Record {
        GVector3 motion;
        Vertices neighbours;
        bool seed = false;
        bool nonSeed = false;
    };

    static Record& RecordOf(const MeshVertex& v) { return *static_cast<Record*>(v.Scratch); }
    static GVector3 Average(const MeshVertex& v, const Vertices& others, bool blend);
    static std::vector<double> DistancesFrom(const std::vector<MeshVertex*>& sources, std::size_t vertexCount);
    void CheckAttached() const;

    std::vector<Record> m_Records;  // by vertex; none once released
    Mesh m_Mesh;
};

}  // namespace kyl::Algo::Stretch
