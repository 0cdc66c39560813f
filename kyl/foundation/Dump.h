// Dumps of an algorithm's geometry, as files that a developer opens in a viewer.
//
//     DebugTool::Dump().Mesh("MeshMerge_Before", mesh);
//
// While dumps are off this costs a virtual call that does nothing. Ask IsActivated before building something that
// exists only to be dumped. A dump tool serves one thread at a time.
#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "kyl/platform/Memory.h"
#include "kyl/platform/Span.h"

namespace kyl {
namespace Collection {
template <class T>
class TableSimpleOf;
}
namespace Data {
namespace Cloud {
class GCloud;
class PointCloud;
}  // namespace Cloud
namespace Feature {
class FSurfacePoint;
class GFeature;
}  // namespace Feature
namespace Line {
class GMultiLine;
class Multiline;
}  // namespace Line
namespace Surface {
class GPolyhedron;
class Mesh;
}  // namespace Surface
}  // namespace Data
namespace IO {
class FilePath;
}
namespace Math::Algebra {
struct GPointDouble;
}
}  // namespace kyl

namespace kyl::DebugTool {

class DebugToolsManager;
class DumpEmpty;

// An object that dumps itself as several files: through the tool, or into files of its own that nextPath names.
class DumpableObject {
public:
    using PathMaker = std::function<IO::FilePath(const std::string& fileName, const std::string& extension)>;

    virtual ~DumpableObject() = default;
    virtual void Dump(DumpEmpty& tool, const std::string& name, const PathMaker& nextPath) const = 0;
};

// In force while dumps are off.
class DumpEmpty : public AllocatedObject {
public:
    virtual ~DumpEmpty() = default;

    virtual void Object(const std::string&, const DumpableObject&) {}
    virtual void Feature(const std::string&, const Data::Feature::GFeature&) {}
    virtual void ListOfFeatures(const std::string&, Collection::Span<const Data::Feature::GFeature* const>) {}
    virtual void Point(const std::string&, const Math::Algebra::GPointDouble&) {}
    virtual void Cloud(const std::string&, Collection::Span<const Math::Algebra::GPointDouble>) {}
    virtual void Cloud(const std::string&, const Data::Cloud::PointCloud&) {}
    virtual void Cloud(const std::string&, const Data::Cloud::GCloud&) {}
    virtual void Mesh(const std::string&, const Data::Surface::Mesh&) {}
    virtual void Mesh(const std::string&, const Data::Surface::GPolyhedron&) {}
    virtual void Multiline(const std::string&, const Math::Algebra::GPointDouble&, const Math::Algebra::GPointDouble&) {
    }
    virtual void Multiline(const std::string&, const Data::Line::GMultiLine&) {}
    virtual void Multiline(const std::string&, const Data::Line::Multiline&) {}
    virtual void ListOfMultilines(const std::string&, const Collection::TableSimpleOf<const Data::Line::GMultiLine>&) {}
    virtual void ListOfMultilines(const std::string&, Collection::Span<const Data::Line::GMultiLine>) {}
    virtual void ListOfMultilines(const std::string&, Collection::Span<const Data::Line::Multiline>) {}
    virtual void SurfacePoint(const std::string&, const Data::Feature::FSurfacePoint&) {}  // with its normal

    virtual bool IsActivated() const { return false; }
    virtual void Activate() {}
    virtual void Desactivate() {}

protected:
    std::uint32_t m_Count = 0;  // of the files so far; numbers the next one
};

// Writes each geometry into a file of its own, unless the configuration's filters skip its name.
class DumpFull : public DumpEmpty {
public:
    void SetDebugToolIfNeeded(DebugToolsManager* manager) {  // whose configuration counts; the first one stays
        if (!m_Manager) m_Manager = manager;
    }

    void Object(const std::string& name, const DumpableObject& object) override;
    void Feature(const std::string& name, const Data::Feature::GFeature& feature) override;
    void ListOfFeatures(const std::string& name,
                        Collection::Span<const Data::Feature::GFeature* const> features) override;
    void Point(const std::string& name, const Math::Algebra::GPointDouble& p) override;
    void Cloud(const std::string& name, Collection::Span<const Math::Algebra::GPointDouble> points) override;
    void Cloud(const std::string& name, const Data::Cloud::PointCloud& cloud) override;
    void Cloud(const std::string& name, const Data::Cloud::GCloud& cloud) override;
    void Mesh(const std::string& name, const Data::Surface::Mesh& mesh) override;
    void Mesh(const std::string& name, const Data::Surface::GPolyhedron& mesh) override;
    void Multiline(const std::string& name, const Math::Algebra::GPointDouble& p,
                   const Math::Algebra::GPointDouble& q) override;
    void Multiline(const std::string& name, const Data::Line::GMultiLine& line) override;
    void Multiline(const std::string& name, const Data::Line::Multiline& line) override;
    void ListOfMultilines(const std::string& name,
                          const Collection::TableSimpleOf<const Data::Line::GMultiLine>& lines) override;
    void ListOfMultilines(const std::string& name, Collection::Span<const Data::Line::GMultiLine> lines) override;
    void ListOfMultilines(const std::string& name, Collection::Span<const Data::Line::Multiline> lines) override;
    void SurfacePoint(const std::string& name, const Data::Feature::FSurfacePoint& point) override;

    bool IsActivated() const override;
    void Activate() override;
    void Desactivate() override;

protected:
    DebugToolsManager* m_Manager = nullptr;
};

// The tool of the library's algorithms that is in force.
DumpEmpty& Dump();

}  // namespace kyl::DebugTool
