// The field-aligned remesher. IAlgorithm.h tells what its operations do.
#pragma once

#include <cstdint>
#include <memory>
#include <set>
#include <vector>

#include "kyl/algo/fieldremesher/IAlgorithm.h"
#include "kyl/math/GPointDouble.h"

namespace kyl::Data::Surface::Details {
struct MeshCopies;
}

namespace kyl::Algo::FieldRemesher {

class BVH;
class MatrixXu;
struct InputMatrices;
struct MultiResolutionHierarchy;
struct NetworkGraph;
struct Vector3f;

class Algorithm : public IAlgorithm {
public:
    Algorithm();  // with the default options
    ~Algorithm() override;

    bool IsPreprocessed() const override { return m_Hierarchy != nullptr; }
    bool Preprocess(const GCloud& cloud, Thermometer* progress) override;
    bool Preprocess(const GPolyhedron& mesh, Thermometer* progress) override;
    bool SetCurveConstraints(const Collection::TableSimpleOf<GMultiLine>& curves, double distanceRatio,
                             Thermometer* progress) override;
    bool Compute(Thermometer* progress) override;

    bool ExtractNetworkGraph(Thermometer* progress) override;
    Lines* ExtractEdges(const GPolyhedron* mesh, Lines* borderEdges, Lines* outerEdges, Thermometer* progress) override;
    Lines* ExtractIsolines(double mergeDistance, Thermometer* progress) override;
    Lines* ExtractConsensusEdges(Thermometer* progress) override;
    GPolyhedron* ComputeUVParameterization(Thermometer* progress) override;
    GPolyhedron* ExtractMesh(Thermometer* progress) override;

protected:
    friend struct IAlgorithm::Builder;
    explicit Algorithm(const Options& options);

    // A new mesh, the caller's, of the triangles F, with the centre added to their positions V. With "faces", of those
    // and of their vertices only. Neighbours are those of oppositeEdges, or without that are searched for.
    static GPolyhedron* Convert(const MatrixXu& F, const std::vector<Vector3f>& V, const GPointDouble& centre,
                                const std::vector<std::uint32_t>* oppositeEdges, const std::set<std::uint32_t>* faces);

    // All coordinates below are relative to the input's centroid, except those of the curves.
    GPointDouble m_Centre;
    std::unique_ptr<InputMatrices> m_InputMatrices;
    std::unique_ptr<MultiResolutionHierarchy> m_Hierarchy;  // its scale is the edge length in force
    std::unique_ptr<BVH> m_Bvh;                             // over the input matrices; null until it is needed
    std::set<std::uint32_t> m_CreaseVertices;               // of the finest level
    std::unique_ptr<NetworkGraph> m_ExtractedGraph;         // null until it is extracted
    Lines m_CurveConstraints;
    double m_CurveDistanceRatio = 0.0;
    Options m_Options;
    std::unique_ptr<Data::Surface::Details::MeshCopies> m_Copies;  // of the mesh; null unless it was there twice
    std::unique_ptr<GPolyhedron> m_CarryingInput;  // a copy of the mesh; null if it carries nothing but its shape

private:
    void PreprocessMatrices(std::unique_ptr<InputMatrices> input, const GPointDouble& centre, Thermometer* progress);
    bool BuildBvh(Thermometer* progress);
};

}  // namespace kyl::Algo::FieldRemesher
