// The base of everything that can lie in a scene and be stored as one block of a native file: clouds, meshes,
// polylines, points, features, cameras, and groups of them.
#pragma once

#include <cstdint>

#include "kyl/Fwd.h"

namespace kyl::Selection {
class GCompSel;
class GCompSelRect;
}  // namespace kyl::Selection

namespace kyl::Data {

// What BinSave, BinRead and the component factory answer.
struct BinCode {
    enum : int {
        Done = 0,
        Failed = 1,   // the stream is of no further use
        Ended = 2,    // it ended early, or the end marker was met
        Skipped = 3,  // unknown content was left out, such as a later version's
    };
};

class GComp {
public:
    // Of two components hit at about the same depth, a pick takes the one with the lower type; Other loses to all.
    enum class GCompType : std::uint32_t { Other = 0, Point = 1, Curve = 2, Surface = 3, Foremost = 4 };

    virtual ~GComp() = default;

    // A component saves itself as one block: the header with its stored type (see GCompFactory.h), then GComp::BinSave,
    // then its own data. BinRead starts behind the header, with GComp::BinRead. No message is written yet: pass null.
    // The bodies here write and check one tag byte; a short stream throws PrematureEOF.
    virtual int BinSave(IO::ReadWrite& stream, General::Thermometer* progress, char* message) const = 0;
    virtual int BinRead(IO::ReadWrite& stream, General::Thermometer* progress, char* message) = 0;

    virtual GComp* GetCopy() const = 0;  // new; the caller owns it

    virtual void operator+=(const Math::Algebra::GVector3& translation) = 0;
    // False: refused. The body here changes nothing and tells which matrices a component may be transformed with: those
    // whose linear part turns or mirrors, or scales along the axes by positive factors.
    virtual bool operator*=(const Math::Algebra::Matrix3x4& matrix) = 0;

    // Whether the component lies in the rectangle, or was hit by the pick and is its new result: 1, else 0.
    virtual int IsSelected(Selection::GCompSelRect& rectangle) = 0;
    virtual int IsSelected(Selection::GCompSel& pick) = 0;

    GCompType GetCompType() const { return m_CompType; }

    // Working data that an algorithm hangs on a component while it runs, and takes away again. Neither copied, stored
    // nor deleted.
    void* m_pBestFitData = nullptr;

protected:
    explicit GComp(GCompType type = GCompType::Other) : m_CompType(type) {}
    GComp(const GComp& other) : m_CompType(other.m_CompType) {}
    GComp& operator=(const GComp& other) {
        if (this != &other) m_CompType = other.m_CompType;
        return *this;
    }

    // Exchanges the type and the working data. Subclasses call it from their own Swap.
    virtual void Swap(GComp& other);

    GCompType m_CompType;
};

}  // namespace kyl::Data
