// The working object of KylSetBorders: the borders, and the steps that lead from them to the final mesh.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "kyl/algo/deformation/borders/Border_internal.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/platform/File.h"

namespace kyl::Algo::Deformation {

class KylSetBordersInternal {
public:
    struct Step {
        enum : int { Added = 0, Started = 1, Borders = 2, Cut = 3, Joints = 4, Fused = 5, Optimized = 6, Final = 7 };
    };

    // The enlargement is that of everything else here against what the caller gave; only dumps are in his unit.
    KylSetBordersInternal(GPolyhedron* mesh, double reconstructionDistance, double enlargement = 1.0);

    short AddBorders(const BorderLines& lines);
    // Runs the steps that are missing, or goes back; the mesh keeps its changes. Throws ImpossibleOperation beyond the
    // last step, and for going back from Cut or Fused.
    void RunToStep(int target, Thermometer* progress);
    double StepProgressWeight(int target) const;  // the share of the steps missing before the target
    // These two run their step even when it is reached. The lists may be null.
    int ComputeBorders(Thermometer* progress, BorderLines* borderLines = nullptr, BorderLines* pieceLines = nullptr,
                       BorderLines* cleaningLines = nullptr);
    int ComputeFinalMesh(Thermometer* progress);
    std::vector<GPointDouble> TakeParticularPoints() { return std::exchange(m_ParticularPoints, {}); }

    // ---- The phases of ComputeBorders
    void SmoothBorderLine();
    void ClearBorderResults();
    void FindInlaidLines();                         // (InlaidLines.cpp)
    void PrepareMesh(Thermometer* progress);        // (PipeLine.cpp)
    void ChainOpenBorders();                        // (BorderLines.cpp)
    void _ComputePipeLine2(Thermometer* progress);  // (PipeLine.cpp)

    Mesh m_Mesh;  // borrows the caller's
    std::vector<std::unique_ptr<Border>> m_Borders;
    const double m_Enlargement;
    const double m_ReconstructionDist;
    const double m_HalfReconstructionDist;   // the narrowest band of an open line
    const double m_FifthReconstructionDist;  // how far from the seams triangles are improved
    std::uint32_t m_NbFailedBorders = 0, m_NbJunctions = 0, m_Status = 0;
    int m_Step = Step::Added;
    std::vector<Mesh> m_ConstraintMeshes;  // the bands that were cut out
    std::vector<GPointDouble> m_ParticularPoints;

private:
    // The later steps, for RunToStep.
    void ComputeConstraintMesh(Thermometer* progress);    // (ConstraintMesh.cpp)
    void ComputePolyhedronJoints(Thermometer* progress);  // (BorderJoints.cpp)
    void FusePolyhedronJoints();                          // (JointFusion.cpp)
    void MoveRimsToInlaidLines();                         // (InlaidLines.cpp)
    void OptimizeTriangles(Thermometer* progress);        // (JointFusion.cpp)

    void RunStepsBefore(int target, Thermometer* progress);
    void InitDumpFolder();
    void DumpMesh(const char* name) const;

    IO::FilePath m_DumpPrefix;  // empty: no dumps
};

// The cosine between the normals of triangles that a cut may make anew together: less than a degree, so that creases
// stay where they are.
constexpr double AlmostFlat = 0.99985;

// Calls body(index) in parallel for each element of a table, all of which are long work.
template <class Table, class Body>
void ForEachInParallel(const Table& table, const Body& body, Thermometer* progress = nullptr) {
    Multithread::TBBHelper::ParallelForEach(Multithread::Indices<std::size_t>(0, table.size(), 1), body, progress);
}

}  // namespace kyl::Algo::Deformation
