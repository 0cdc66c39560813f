// A Delaunay tetrahedrization that grows point by point: no vertex lies inside the sphere around a tetrahedron.
//
//     const std::unique_ptr<GPolyVolum> volume(GPolyVolum::Create(box));  // the points will lie in it
//     const auto refused = volume->InsertNewPoints(points);               // or one by one: InsertNewPoint
//
// It starts as an enclosing box of five tetrahedra, whose eight corners are marked as internal. Any points will do:
// duplicates, grids, all in one plane or on a sphere. A point counts as lying on a sphere when rounding hides its side.
//
// The tetrahedra belong to the volume, and the vertices to the tetrahedra. One thread at a time works on a volume.
// The sources follow these themes:
//
//   GPolyVolum.cpp           construction, tables
//   GPolyVolumInsertion.cpp  where a point lies, and how it becomes a vertex
//   GPolyVolumCrowd.cpp      many points at once, on all cores
//   GPolyVolumTriangles.cpp  triangles of meshes that are faces
//   GPolyVolumIntegrity.cpp  what must hold between operations
#pragma once

#include <array>
#include <cmath>
#include <cstdint>
#include <set>
#include <span>
#include <vector>

#include "kyl/data/primitive/tetra/BlocInfoExtrSfr1.h"
#include "kyl/data/primitive/tetra/GTetFace.h"
#include "kyl/data/surface/volume/TetraStorage.h"
#include "kyl/data/surface/volume/TetraVertexOctree.h"
#include "kyl/Fwd.h"
#include "kyl/platform/LargeArray.h"
#include "kyl/platform/table/TableCluster.h"
#include "kyl/platform/table/TableIndex.h"

namespace kyl::Algo::Reconstruction {
enum class EHoleOption : std::uint32_t;
}
namespace kyl::Partition::Octree3D {
class VoxBaseMulti;
}

namespace kyl::Data::Surface {

class GPolyCont;

class GPolyVolum {
public:
    using BlocInfoExtrSfr1 = Primitive::BlocInfoExtrSfr1;
    using GBBox = Primitive::GBBox;
    using GPointDouble = Math::Algebra::GPointDouble;
    using GTetFace = Primitive::GTetFace;
    using GTetrah = Primitive::GTetrah;
    using GVector3 = Math::Algebra::GVector3;
    using MeshVertex = Primitive::MeshVertex;
    using TetraVertex = Primitive::TetraVertex;
    using Triangle = Primitive::Triangle;
    using VertexTable = Collection::TableIndexOf<TetraVertex>;
    using VoxBaseMulti = Partition::Octree3D::VoxBaseMulti;

    Collection::TableIndexOf<GTetrah> Tetras;
    VertexTable Vertices;              // as they came; InitTables sorts them
    std::vector<GTetrah*> FreeTetras;  // deleted ones, which TetraNew uses again, the last one first

    // The enclosing box: twice as large as this one, and 1.0 more on each side. The caller owns the volume.
    static GPolyVolum* Create(const GBBox& box);
    GPolyVolum() = default;  // no tetrahedra
    // The enclosing box itself. One that is flat gets half a unit on either side, and no side stays below 1e-4 of the
    // longest. Throws InvalidArgumentsException for sides that are no numbers, or beyond 1e50.
    GPolyVolum(double xMin, double yMin, double zMin, double xMax, double yMax, double zMax);
    GPolyVolum(const GBBox& box, double factor);  // about the same centre; with half sides of at least 0.5
    explicit GPolyVolum(const std::vector<MeshVertex*>& vertices);  // the box around them, without inserting them
    // A copy of these tetrahedra, linked as they are, with vertices of its own.
    explicit GPolyVolum(const std::vector<GTetrah*>& tetras);
    GPolyVolum(const GPolyVolum&) = delete;
    GPolyVolum& operator=(const GPolyVolum&) = delete;
    ~GPolyVolum();

    // ---- Points that become vertices

    // What became of a point.
    enum Insertion : int {
        Refused = 0,  // it is a vertex already, or too near to one, or to a face
        Inserted = 1,
        NotInsertable = 2  // it lies outside, or the tetrahedra around it can't take it
    };
    // Squared distances of 0 don't count. tolerance: the distance at which a point is the same as a vertex, 0 for the
    // absolute accuracy. The direction from which the point was scanned may be null; then the vertex gets the normal of
    // the nearest face. With the octree of its cloud, it gets the level and size of the cell around lookupPoint, or
    // with null around p.
    int InsertNewPoint(const GPointDouble& p, double minSquareFaceDistance, double tolerance,
                       double minSquareVertexDistance, const GVector3* direction, const VoxBaseMulti* cloudOctree,
                       const GPointDouble* lookupPoint);
    // The same under a surface that was extracted already; without a contour, just as above. The contour loses the
    // triangles that stood on tetrahedra which gave way, and "touched", which may be null, holds the triangles next to
    // those. NotInsertable for a contour without ContourMirror. Before the surface grows again, call InitTablesNoSort.
    int InsertNewPointUpdateGPolyCont(const GPointDouble& p, double minSquareFaceDistance, double tolerance,
                                      double minSquareVertexDistance, const GVector3* direction,
                                      const VoxBaseMulti* cloudOctree, const GPointDouble* lookupPoint,
                                      GPolyCont* contour, std::set<Primitive::GContTri*>* touched);
    // Many at once, without distances, on all cores: the result is the same on any number of them. Returns the
    // positions of those that did not become vertices, in ascending order.
    std::vector<std::uint32_t> InsertNewPoints(std::span<const GPointDouble> points);
    // What a cloud knows of its points, for all or none of them; see InsertNewPoint.
    struct PointOrigins {
        std::span<const GVector3> Directions;  // a null vector where there is none
        const VoxBaseMulti* CloudOctree = nullptr;
        std::span<const GPointDouble> LookupPoints;
    };
    // Returns what became of each point. A stop throws E_Escape and leaves a sound volume.
    std::vector<Insertion> InsertNewPoints(std::span<const GPointDouble> points, const PointOrigins& origins,
                                           double minSquareVertexDistance, General::Thermometer* progress);
    struct LocalInsertion {
        enum : unsigned {
            Refused = 0,  // as above
            Inserted = 1,
            OnEdgeOrFace = 2,
            NotInsertable = 3,
        };
    };
    // Splits the tetrahedron around the point in four and leaves the others: not Delaunay any more.
    unsigned InsertNewPointLocally(const GPointDouble& p, double tolerance, double minSquareVertexDistance,
                                   const VoxBaseMulti* cloudOctree, const GPointDouble* lookupPoint);

    // The tetrahedron around a point; null outside. location, which may be null, gets a GTetrah::Location: Outside for
    // a point that is in the sphere only, NearVertex at a vertex nearer than the least distance. That test leaves out
    // vertices with a scanning direction if there is one for the point. face gets the nearest face, and
    // squareFaceDistance the square of its distance.
    GTetrah* GetTetraContainingPoint(const GPointDouble& p, const GVector3* direction, int* location,
                                     double minSquareVertexDistance, double tolerance, double& squareFaceDistance,
                                     int& face) const;

    // ---- Steps of an insertion

    // The tetrahedra that give way to a new vertex, and the faces around them.
    struct Cavity {
        struct Member {
            ShortPointer<GTetrah> Tetra;
            std::uint32_t Way;  // the member that it was found from << 4 | the face there << 2 | the same face here
            std::uint32_t Corners[4];  // positions of its vertices among the corners

            std::uint32_t GetFrom() const { return Way >> 4; }
            unsigned GetExit() const { return Way >> 2 & 3; }
            unsigned GetEntry() const { return Way & 3; }
        };
        struct Corner {  // a vertex of those tetrahedra
            ShortPointer<TetraVertex> Vertex;
            std::uint32_t Slot;   // that tells the position of this corner; in a filled cavity, a face that has it
            GVector3 Away;        // from the new vertex
            double SquareLength;  // of that
        };
        struct Face {
            std::uint32_t Member;           // inside
            ShortPointer<GTetrah> Outside;  // null on the outer boundary
            ShortPointer<GTetrah> New;      // the tetrahedron between this face and the vertex, once it is there
            std::uint8_t InsideFace, OutsideFace;
            std::uint32_t Corners[3];       // as the member has them
            Primitive::TetraSphere Sphere;  // of the new tetrahedron
        };
        template <class T>
        struct List {
            LargeArray<T> Items;  // and room for more
            std::uint32_t Count = 0;

            void MakeRoom(std::size_t more) {
                if (Count + more > Items.size()) Items.resize(2 * (Count + more) + 32);
            }
            T* begin() { return Items.data(); }
            T* end() { return Items.data() + Count; }
            const T* begin() const { return Items.data(); }
            const T* end() const { return Items.data() + Count; }
            T& operator[](std::size_t i) { return Items[i]; }
            const T& operator[](std::size_t i) const { return Items[i]; }
        };
        List<Member> Members;       // the first one is where the search began
        List<std::uint32_t> Sides;  // their faces to others: position of the member << 2 | face
        List<Face> Border;          // the same with all that the filling needs
        List<Corner> Corners;
        std::vector<std::uint32_t> Slots;  // a hash table of the corners

        void Begin(GTetrah* first) {  // forgets the last one
            Members.Count = Sides.Count = Border.Count = Corners.Count = 0;
            Members.MakeRoom(1);
            Members[Members.Count++].Tetra = first;
            Members[0].Way = 0;
        }
    };
    // For a vertex that isn't in the table yet, in a tetrahedron around it. 1, and nothing changes, when it can't be
    // inserted; else 0.
    int MeshPoint(TetraVertex* v, GTetrah* start);
    int MeshPointLocally(TetraVertex* v, GTetrah* t);
    // As MeshPoint; adds the triangles that lost their tetrahedron to the set, for the caller to remove.
    int MeshPointAndUpdateContour(TetraVertex* v, GTetrah* start, GPolyCont* contour,
                                  std::set<Primitive::GContTri*>& removed);
    // Finds the cavity, and marks its tetrahedra. Returns the number of faces around; 0, without marks, when the vertex
    // can't be inserted.
    int VoronoiAnalysis(const TetraVertex& v, GTetrah* start, Cavity& cavity) const;
    void RemeshRegion(TetraVertex* v, Cavity& cavity);  // fills it

    // ---- Tables

    GTetrah* TetraNew();                            // an empty one, which the caller records in the table
    void TetraDel(GTetrah* t);                      // null is allowed
    int PointToIndex(const GPointDouble& p) const;  // the first vertex there, within the absolute accuracy; -1: none
    TetraVertex* PointToVertex(const GPointDouble& p) const;  // or null
    // Whether a vertex touches the faces without neighbour only as the one opposite to them.
    static bool ContainsVertex(const std::vector<GTetrah*>& tetras);

    // ---- Preparation for extracting a surface

    // Gives each vertex its record, and sorts the vertices by how well they start a surface. Once for each volume.
    // maxSquareRadius: see BlocInfoExtrSfr1::Compare; the mean over the smallest spheres of the vertices when less.
    void InitTables(double maxSquareRadius, General::Thermometer* progress = nullptr);
    void InitTablesNoSort();  // also after further insertions: records keep what they know of the surface
    // Makes room for another surface, once the contour is gone.
    void ForgetSurface();
    // The next vertex that isn't on the surface yet, nor a corner of the enclosing box; null at the end.
    static TetraVertex* GetNextValidVertexAndIterate(VertexTable::Iterator& it, const VertexTable::Iterator& end);

    // The face of a tetrahedron whose corners are those of the triangle and whose normal is on the same side; without
    // one, a face without tetrahedron. Needs the preparation.
    GTetFace FindTriangle(const Triangle& triangle) const;
    std::vector<GTetFace> FindTriangleFan(const std::vector<Triangle*>& fan, const TetraVertex* centre) const;

    // ---- Extracting the surface

    // Frees what finds a vertex near a point, 70 bytes for each. Later insertions have a longer way to walk.
    void DropSearch() {
        m_Octree.Clear();
        m_IsOctreeComplete = true;
    }

    // Puts a surface through the vertices into an empty contour. maxSquaredLength limits its edges; negative: any
    // length. To make the surface watertight, it also takes doubtful triangles. The preparation is included.
    // FindSurface_New also heeds forced triangles and lines and, if the contour knows the volume, changes tetrahedra
    // that are in the way. Throws E_Escape.
    void FindSurface(GPolyCont& contour, Algo::Reconstruction::EHoleOption holeOption, double maxSquaredLength,
                     General::Thermometer* progress);
    void FindSurface_New(GPolyCont& contour, Algo::Reconstruction::EHoleOption holeOption, double maxSquaredLength,
                         General::Thermometer* progress);

    // ---- What must hold

    // Null when all is well, else what is wrong: in the tables, the links, or the tetrahedra. With "delaunay", a vertex
    // inside of a sphere is wrong too. Takes about as long as building.
    const char* FindFault(bool delaunay) const;

private:
    static constexpr double SphereMargin = 1e-10;  // of the squared radius: nearer points need a closer look

    class Crowd;  // points that are inserted side by side

    void InitFromBBox(const GBBox& box);
    void SetRounding(const GBBox& box);
    void MakeRoom(std::size_t pointCount);
    GTetrah* NewTetra();
    void CompleteSearch() const;
    TetraVertex* FindNear(const GPointDouble& p) const;
    template <class Marks>
    int FindCavity(const GPointDouble& p, GTetrah* start, Cavity& cavity, Marks& marks) const;
    template <class Marks>
    bool FindMembers(const GPointDouble& p, Cavity& cavity, std::uint32_t first, Marks& marks) const;
    GTetrah* FindBySphere(const GPointDouble& p) const;
    // The stored sphere tells, unless the point is within its margin or the sphere is coarse.
    bool IsInSphere(const GTetrah& t, const GPointDouble& p) const {
        return IsInSphere(t.Centre, t.SquareRadius, t.Info[1].Has(Primitive::GTetInfo::Flattish), t, p);
    }
    bool IsInSphere(const GPointDouble& centre, double squareRadius, bool isCoarse, const GTetrah& t,
                    const GPointDouble& p) const {  // with what is stored in t
        const double power = (p - centre).SquareLength() - squareRadius;
        const bool isClear = std::abs(power) > squareRadius * SphereMargin + m_Rounding;
        return isClear && !isCoarse ? power < 0.0 : IsInSphereUpClose(t, p);
    }
    static bool IsInSphereUpClose(const GTetrah& t, const GPointDouble& p, double margin = 0.0);
    static TetraVertex* NewVertex(const GPointDouble& p, const GVector3* direction, const VoxBaseMulti* cloudOctree,
                                  const GPointDouble* lookupPoint);
    double MakeRecords(
        General::Thermometer* progress);  // gives the mean of the squared radii of the vertices' smallest spheres

    std::vector<TetraStorage> m_Storage = std::vector<TetraStorage>(1);  // and others for points side by side
    Collection::TableClusterOf<BlocInfoExtrSfr1> m_Records;
    mutable TetraVertexOctree m_Octree;
    mutable bool m_IsOctreeComplete = true;   // false while it lacks vertices that went in with many others
    mutable std::size_t m_LooksIntoPart = 0;  // since then
    Cavity m_Cavity;                          // kept, since one insertion follows another
    double m_Rounding = 0.0;   // squared distances from the centres of spheres are never more exact than this
    bool m_IsDelaunay = true;  // false once something else than the insertion has changed tetrahedra
};

}  // namespace kyl::Data::Surface
