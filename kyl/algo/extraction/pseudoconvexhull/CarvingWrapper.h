// The engine of the pseudo convex hulls. It carves a tetrahedrized box from the outside until what is left wraps the
// data. What the data are is known to the derived classes only: SunflowerWrapper for clouds, AlphaWrapper for meshes.
//
// Call CarvingSurface once, then GetSurfaceWrapped. The other public members are its steps. The front is the set of
// faces of internal tetrahedra with an external neighbour or none; each step leaves it in agreement with the marks.
#pragma once

#include <cstdint>
#include <memory>
#include <queue>
#include <unordered_map>
#include <vector>

#include "kyl/data/primitive/tetra/GTetFace.h"
#include "kyl/data/surface/Mesh.h"

namespace kyl::Data::Surface {
class GPolyVolum;
}

namespace kyl::Algo::Extraction::Details {

using Data::Primitive::GTetFace;
using Data::Primitive::GTetrah;
using Data::Primitive::TetraVertex;
using Data::Surface::GPolyVolum;

bool AreSizesValid(double alpha, double offset);
// By how much a box around the origin, and all in it, is enlarged. The carving only knows the absolute accuracy.
double EnlargementOf(const GBBox& data, double alpha);
// The box of the data, its diagonal longer by growth * alpha, and no side nearer to the data than alpha + offset.
std::unique_ptr<GPolyVolum> MakeStartingBox(const GBBox& data, double growth, double alpha, double offset);

struct FrontFace {
    GTetrah* Tetrah;
    int Face;
    double Radius;         // of the circle through its corners
    std::uint64_t Serial;  // counts the faces as they enter the front

    GTetFace AsFace() const { return {Tetrah, Face}; }
};

// The order of the front: larger faces first, and among equals the later one.
struct FrontFaceCompare {
    bool operator()(const FrontFace& a, const FrontFace& b) const {
        return a.Radius != b.Radius ? a.Radius > b.Radius : a.Serial > b.Serial;
    }
};

class CarvingWrapper {
public:
    virtual ~CarvingWrapper() = default;

    void CarvingSurface();  // throws when it is stopped
    Mesh GetSurfaceWrapped() const { return m_SurfaceWrapped; }
    std::vector<FrontFace> GetFront() const;  // in its order

    // ---- Carving (CarvingWrapper.cpp)
    void MarkTetras();                 // all become internal
    void UpdateTetraHull(GTetrah* t);  // after its mark has changed
    // After the insertion of a point: marks the new tetrahedra, and carves those that are exposed and hold no data.
    void UpdateHull(const GPointDouble& point, unsigned formerTetraCount);
    // Carves one layer, behind the faces of at least Alpha. The flag first puts the outer boundary into the front.
    void UpdateNonTraversableTetras(bool seedFront);
    // Goes on carving behind the faces that touch a corner of the box, if there was a reason to leave some.
    void RemoveContourFaces();

    // ---- Finishing (CarvingWrapperFinishing.cpp)
    void PinchingRepair();  // if it was asked for: the three following
    void RepairPinchingAtEdges();
    void RepairPinchingAtVertices();
    void RepairRemainingPinches();  // leaves none
    // Flips the tetrahedra that are unlike all their neighbours, unless data would be lost; and fills closed hollows.
    void RemoveIsolatedTetras();
    void ExtractSurface();

protected:
    // The volume and the thermometer, which may be null, are borrowed.
    CarvingWrapper(GPolyVolum* volume, double alpha, double offset, int maxNumberOfFaces, bool repairPinching,
                   Thermometer* thermometer);
    CarvingWrapper(const CarvingWrapper&) = default;
    CarvingWrapper(CarvingWrapper&&) = default;

    virtual bool MeetsData(const GTetrah* t) const = 0;                // then it isn't carved
    virtual bool HoldsData(GTetrah* t) const { return MeetsData(t); }  // the same without any margin
    virtual bool FindCarvingPoint(const GTetFace& face, GPointDouble& point) = 0;
    // Ends what kept FindCarvingPoint from answering for some faces, and tells whether there was such a thing.
    virtual bool LiftRestrictions() { return false; }
    virtual void Trim() {}  // the last step before the surface is extracted

    void Carve(GTetrah* t);

    GPolyVolum* m_PolyVolum;
    double m_Offset;

private:
    struct ComesLater {
        bool operator()(const FrontFace& a, const FrontFace& b) const { return FrontFaceCompare()(b, a); }
    };
    enum class Faces { Large, AtBox };

    static std::uintptr_t KeyOf(const GTetrah* t, int face) { return std::uintptr_t(t) + unsigned(face); }
    void AddToFront(GTetrah* t, int face);
    bool IsInFront(const FrontFace& face) const;
    bool IsWanted(const FrontFace& face) const;
    void CarveBehind(Faces faces, Thermometer* thermometer);
    void Advance(const FrontFace& face);
    void FillHollows();

    double m_Alpha;
    int m_MaxNumberOfFaces;
    bool m_RepairPinching;
    Thermometer* m_Thermometer;
    std::vector<TetraVertex*> m_InitialVertices;  // the corners of the box

    std::unordered_map<std::uintptr_t, FrontFace> m_FrontFaces;
    std::uint64_t m_NextSerial = 0;
    // The faces of the wanted kind that haven't been tried yet. Some may have left the front since.
    std::priority_queue<FrontFace, std::vector<FrontFace>, ComesLater> m_FrontQueue;
    Faces m_Wanted = Faces::Large;

    Mesh m_SurfaceWrapped;
};

}  // namespace kyl::Algo::Extraction::Details
