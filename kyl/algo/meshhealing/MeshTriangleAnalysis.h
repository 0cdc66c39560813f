// Labels the triangles of a mesh for healing: writes a MeshHealingInfoExtraData on each, and changes nothing else.
//
// A sheet is all that hangs together by edges of exactly two triangles; edges of more triangles are non-manifold.
//   IsManifold     Cleared on the triangles that touch an end of a non-manifold edge. It is never set again.
//   ChunkId        Each triangle at a non-manifold edge whose sheet has no id yet opens a chunk, which grows over the
//                  sheet. A sheet that comes to that edge twice is thus two chunks. All sheets that touch no such edge
//                  are one last chunk together.
//   MergedChunkId  The smallest ChunkId of the sheet.
//   PartId         Parts hang together by vertices, or touch or cross each other within 1e-6, and in large meshes
//                  within 2e-7 of their size. The pieces that share vertices are numbered in the order of the mesh, and
//                  a part has the smallest number of its pieces.
#pragma once

#include <cstdint>

#include "kyl/Fwd.h"

namespace kyl::Algo::MeshHealing::Details {

struct MeshTriangleAnalysis {
    struct Analysis {  // added up; merged chunks only go with chunks
        enum : std::uint8_t { Chunks = 1, MergedChunks = 2, AllChunks = 3, Parts = 4, All = 7 };
    };
    struct Input {
        double Tolerance = 0.0;  // has no effect
        // Chunk ids that are there stay, and only the missing ones are given, provided that every triangle has its
        // record. Else all records begin anew.
        bool KeepExistingInfo = false;
        std::uint8_t Analyses = Analysis::All;
        Thermometer* TheThermometer = nullptr;  // may be null
    };
    struct InOut {
        kyl::Mesh* Mesh = nullptr;  // required; the search for parts may drop its octree
    };
    enum class ExitCode : std::uint32_t {
        EmptyMesh = 0,
        Success = 1,
        Error = 2,  // also after a stop; the labels written so far stay
    };
    static ExitCode Compute(const Input& iParam, InOut& ioParam);
};

}  // namespace kyl::Algo::MeshHealing::Details
