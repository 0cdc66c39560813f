// What the selections of triangles by a drawn line share, SelPrcTriCnt1 and SelPrcTriCnt2: the view in which line and
// mesh are compared, the options, and the marks on the triangles.
//
// A procedure serves one walk, and lists a selected triangle once, also while other threads search the mesh. Mind the
// result 3 of the walk: all triangles are selected, and nothing was listed; it comes only with options that have
// neither Front nor Back.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "kyl/Fwd.h"
#include "kyl/math/Matrix3x3.h"
#include "kyl/partition/segment/PolylineTree.h"
#include "kyl/partition/selection/Select.h"

namespace kyl::Graphics {
class GCompSelClippingPlane;
}

namespace kyl::Partition::Selection {

class ContourView : public SelectProc3D {
public:
    using GCloudSubset = Data::Cloud::GCloudSubset;

    // Bits of the options: which way selected triangles face (neither or both: any way; those seen edge-on always
    // pass), and how they lie to the line. Inside and Outside go together only with Crossing.
    enum Option : std::uint32_t {
        Front = 2,
        Back = 4,
        Inside = 8,
        Crossing = 16,
        Outside = 32,
        InsideOrCrossing = Inside | Crossing,
        OutsideOrCrossing = Outside | Crossing,
        Anywhere = Inside | Crossing | Outside,
    };

    Matrix3x3 m_Frame;                 // its third row points into the scene; in a perspective view, to the viewer
    GVector3 m_Direction;              // into the scene, of length 1
    Segment::PolylineTree m_Segments;  // the image of the line
    std::uint32_t m_Orientation, m_Classes;  // the two parts of the options
    // Search numbers of triangles that another decision has shown to be selected, or rejected.
    std::uint32_t m_PreselectNum, m_PrerejectNum;
    std::uint32_t m_VisitedNum;                     // of those that are decided
    GPointDouble m_Eye, m_EyeLocal;                 // in the world and in the frame
    bool m_Parallel;                                // there is no eye
    const Graphics::GCompSelClippingPlane* m_Clip;  // borrowed, may be null; what it hides wholly isn't selected

    // How far a point lies before the eye; 1 in a parallel view. Only points with a depth above 0 have an image.
    double DepthOf(const GPointDouble& p) const { return m_Parallel ? 1.0 : Dot(p - m_Eye, m_Direction); }
    // In x and y. In a perspective view the image plane lies one unit behind the eye.
    GPointDouble ImageOf(const GPointDouble& p) const;

    // Before the walk, which then lists none of the triangles that an earlier one has listed.
    void PassOver(const ContourView& earlier, const std::vector<Triangle*>& listed);

    // Answers SelProc_CompIn, and writes the triangle into the record, or SelProc_CompOut.
    SelProc_CompSelectedOutput CompSelected(void* triangle, const GCloudSubset*, SelectedComp* current);
    // By these the walk fills its lists, the second for the triangles of a cell that was judged as a whole.
    int AddInListComp(void* triangle, const GCloudSubset*, SelectedComp*, int which, SelectedList& list);
    static void AddInListVox(ContourView& self, const Octree3D::VoxOctree3D& node, int which, SelectedList& list);
    void List(Triangle& t, SelectedList& list);  // once

protected:
    struct Disc {
        GPointDouble Centre;
        double Radius;
    };

    ContourView(const GVector3& direction, std::uint32_t options, const GPointDouble* eye,
                const Graphics::GCompSelClippingPlane* clip);

    std::vector<GPointDouble> ImageOf(const GMultiLine& line) const;  // a single point becomes a tiny segment
    // The answer for a cell that is cut or hidden, or behind the eye, that has no image, or when the line doesn't
    // matter. Else none, and "image" gets a disc that holds the image of the cell.
    std::optional<SelProc_VoxSelectedOutput> JudgeUnseen(const VoxOcExplo3D& cell, Disc& image) const;
    // Unless their orientation matters, too.
    SelProc_VoxSelectedOutput TakeWhole() const { return m_Orientation == 0 ? SelProc_VoxAllIn : SelProc_VoxExplore; }

    // Spare other triangles their tests, where they are bound to get the same answer. They return that answer.
    bool Spread(Triangle* t, bool isSelected) const;  // t may be null
    bool SpreadAround(Triangle& t, int corner, bool isSelected);

private:
    virtual bool IsInClasses(Triangle& t) = 0;  // for triangles with a corner before the eye
    virtual GVector3 ViewVectorAt(const Triangle& t) const = 0;

    bool IsFirstListing(const Triangle& t);

    std::vector<Triangle*> m_Fan;
    std::vector<bool> m_IsListed;     // by table index
    bool m_WasDecidedBefore = false;  // the triangle tested last
};

namespace Details {

// Appends a triangle and all others around one of its corners. 0, or 1 when broken links kept some of them away.
int TrianglesAroundVertex(Triangle* t, int corner, std::vector<Triangle*>& out);
// Appends those triangles below a node that aren't decided yet and are selected, or rejected. In the first case, every
// vertex in the node's cell must be enough to have its triangles selected.
void AddTrianglesInListOnce(ContourView& procedure, const Octree3D::VoxOctree3D& node, SelectedList& list,
                            bool areSelected = true);

}  // namespace Details
}  // namespace kyl::Partition::Selection
