// A handle of a polyline that also stores it in files, and gives access to its vertices and their values.
#pragma once

#include <cstdint>

#include "kyl/data/ISerializeBase.h"
#include "kyl/data/line/Multiline.h"

namespace kyl::Collection {
template <class T>
class TableClusterOf;
}
namespace kyl::Data::ExtraData {
class MeshExtraDataBase;
}

namespace kyl::Data::Line {

class MultilineExt : public Multiline, public ISerializeBase {
public:
    using LineVertex = Primitive::LineVertex;
    using Thermometer = General::Thermometer;
    using MeshExtraDataTable = Collection::TableClusterOf<ExtraData::MeshExtraDataBase*>;

    enum class ExitCodeGradient { Success = 0, NoRange = 1 };
    enum class Type : std::uint8_t { Positions = 0, Inspection = 1, Values = 2, InspectionOther = 3 };

    using Multiline::Multiline;
    MultilineExt() = default;
    MultilineExt(std::initializer_list<LineVertex> vertices);
    MultilineExt(const Multiline& other) : Multiline(other) {}

    ExitCodeWrite BinaryWrite(IO::ReadWrite& stream, Thermometer* progress) const override;
    ExitCodeRead BinaryRead(IO::ReadWrite& stream, Thermometer* progress) override;  // into the shared polyline

    GMultiLine* GetRawPointer() { return m_Line.get(); }
    const GMultiLine* GetRawPointer() const { return m_Line.get(); }

    // ---- Vertices
    LineVertex& GetVertex(unsigned i);
    const LineVertex& GetVertex(unsigned i) const;
    LineVertex& GetFirstVertex() { return GetVertex(0); }
    const LineVertex& GetFirstVertex() const { return GetVertex(0); }
    LineVertex& GetLastVertex() { return GetVertex(GetPointCount() - 1); }
    const LineVertex& GetLastVertex() const { return GetVertex(GetPointCount() - 1); }
    bool IsPresent(const LineVertex* vertex) const;
    using Multiline::InsertBack;
    using Multiline::InsertFront;
    ExitCodeInsert InsertBack(const LineVertex& vertex, double tolerance);  // a copy, with its extra data
    ExitCodeInsert InsertFront(const LineVertex& vertex, double tolerance);
    void ChangeStart(unsigned index);  // lets a closed polyline begin at that vertex
    // The number of points that match their predecessor. If there are any, this handle gets a new polyline without
    // them, which has positions only.
    unsigned RemoveNullSegments();

    // ---- Values
    Type GetType() const;
    bool HasInspection() const;
    void SetType(Type type);  // for Inspection, with the range of the vertices' values
    void SetGradientRange(Type type, float min, float max);
    ExitCodeGradient GetGradientRange(float& min, float& max) const;

    // ---- Extra data of all points, by type ids; see GMultiLine.
    bool AddExtraData(int typeId, MeshExtraDataTable* all);
    bool GetExtraData(int typeId, MeshExtraDataTable& all) const;
    bool DeleteExtraData(int typeId);
    bool IsExtraDataDefinedOnAllPoints(int typeId) const;
};

}  // namespace kyl::Data::Line
