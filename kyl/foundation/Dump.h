// Dumps of an algorithm's geometry, as files that a developer opens in a viewer.
//
//     DebugTool::Dump().Mesh("MeshMerge_Before", mesh);
//
// While dumps are off this costs a virtual call that does nothing. Ask IsActivated before building something that
// exists only to be dumped. Several threads may dump at the same time.
//
// Clouds become .nsd files, meshes .msd, polylines .mli and features .fsd. They are numbered in the order of writing,
// such as 0007_MeshMerge_Before.msd, and the manager's log names them.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>

#include "kyl/Fwd.h"
#include "kyl/platform/Memory.h"
#include "kyl/platform/Span.h"

namespace kyl {
namespace Collection {
template <class T>
class TableSimpleOf;
}
namespace Data {
namespace Feature {
class GFeature;
}  // namespace Feature
}  // namespace Data
}  // namespace kyl

namespace kyl::DebugTool {

class DebugToolsManager;
class DumpEmpty;

// An object that dumps itself as several files: through the tool, or into files of its own. Each call of nextPath gives
// the path of another one.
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
    virtual void SurfacePoint(const std::string&, const Data::Feature::GFeature&) {}  // with its normal

    virtual bool IsActivated() const { return false; }
    virtual void Activate() {}
    virtual void Desactivate() {}

    // The cloud and, on request, its normals and scan directions as segments, under the names name__normals and
    // name__scandirs. The segments are as long as the vectors stored.
    static void _DumpCloudWithDirections(DumpEmpty& tool, const std::string& name, const Data::Cloud::GCloud& cloud,
                                         bool normals, bool scanDirections);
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
    void SurfacePoint(const std::string& name, const Data::Feature::GFeature& point) override;

    bool IsActivated() const override;
    void Activate() override;
    void Desactivate() override;

protected:
    virtual bool _CheckInclusionFilter(const std::string& name) const;  // true: the name may be written
    virtual bool _CheckExclusionFilter(const std::string& name) const;
    // Whether the whole name matches a regular expression; nothing when the pattern is empty or invalid.
    static std::optional<bool> _DoesFileMatchFilter(const std::string& name, const std::string& pattern);

    IO::FilePath _GetDumpFullPath(const std::string& name, const std::string& extension);  // takes a number

private:
    bool IsWritten(const std::string& name) const;
    // Where to write the geometry of a name; nothing when it is to be skipped.
    std::optional<IO::FilePath> PathOf(const std::string& name, const char* extension);

    DebugToolsManager* m_Manager = nullptr;
    std::uint32_t m_Count = 0;  // of the files so far
};

// The tool of the library's algorithms that is in force.
DumpEmpty& Dump();

}  // namespace kyl::DebugTool
