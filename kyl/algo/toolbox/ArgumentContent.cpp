// Text for the trace of an algorithm's arguments: of large objects only their counts, of small ones their values. The
// name of an enumerator is cut out of the signature that the compiler gives to a template function.
#include "kyl/foundation/ArgumentContent.h"

#include <fmt/format.h>

#include <ostream>

#include "kyl/data/cloud/CloudCore.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/feature/GFeature.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/primitive/MeshVertex.h"
#include "kyl/data/primitive/Triangle.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/graphics/GCompSelClippingPlane.h"
#include "kyl/math/GPointDouble.h"
#include "kyl/math/GVector3.h"
#include "kyl/math/Matrix3x4.h"
#include "kyl/platform/Small.h"
#include "kyl/platform/Text.h"
#include "kyl/scanner/trajectory/Trajectory.h"

namespace kyl::DebugTool {
namespace {

using namespace Math::Algebra;
using Data::Primitive::VertexBase;

// Takes any type with x, y and z. It writes nothing after the last number, so the label of a
// following triple has to bring its own " / ".
template <class Triple>
void WriteTriple(std::ostream& stream, const char* label, const Triple& v) {
    stream << label << v.x << ", " << v.y << ", " << v.z;
}

std::string Row(const GVector3& v) { return fmt::format("[{:.3f},{:.3f},{:.3f}]", v.x, v.y, v.z); }
std::string Rows(const Matrix3x3& m) { return "[" + Row(m.Row(0)) + ", " + Row(m.Row(1)) + ", " + Row(m.Row(2)) + "]"; }

}  // namespace

template <>
void ArgumentContent(std::ostream& stream, const Data::Primitive::GBBox& box) {
    WriteTriple(stream, "(LowerPoint)", box.GetLowerPt());
    WriteTriple(stream, " / (UpperPoint)", box.GetUpperPt());
}

template <>
void ArgumentContent(std::ostream& stream, const Data::Feature::GFeature& feature) {
    // Goes out as its number; WriteEnumerator, which finds names, isn't used here.
    stream << "(Feature::Type)" << static_cast<int>(feature.Type);
    WriteTriple(stream, " / (Feature::Center)", feature.Center);
    WriteTriple(stream, " / (Feature::Normal)", feature.Normal);
    WriteTriple(stream, " / (Feature::XDir)", feature.XDir);
    WriteTriple(stream, " / (Feature::YDir)", feature.YDir);
}

template <>
void ArgumentContent(std::ostream& stream, const Data::Line::GMultiLine& line) {
    stream << "(PointNumber)" << line.GetPointCount();
}
template <>
void ArgumentContent(std::ostream& stream, const Data::Line::Multiline& line) {
    // What Convert returns picks the specialization that writes the text, so the wrapper needs no
    // format of its own.
    ArgumentContent(stream, line.Convert());
}

template <>
void ArgumentContent(std::ostream& stream, const Graphics::GCompSelClippingPlane& planes) {
    stream << "(GCompSelClippingPlane::size)" << planes.size();
}

template <>
void ArgumentContent(std::ostream& stream, const Scanner::Trajectory& trajectory) {
    stream << "(Trajectory::Pose)" << trajectory.GetNumberOfDataPoint();
    stream << " / (Trajectory::Duration)" << trajectory.GetDuration();
}

template <>
void ArgumentContent(std::ostream& stream, const VertexBase& vertex) {
    // The index stands for the vertex; its position isn't written.
    stream << "(Vertex)" << vertex.TableIndex;
}

template <>
void ArgumentContent(std::ostream& stream, const MeshVertex& vertex) {
    // The template argument must be spelled out. Deduced from the vertex it would be MeshVertex
    // again, and the function would call itself without end.
    ArgumentContent<VertexBase>(stream, vertex);
}

template <>
void ArgumentContent(std::ostream& stream, const Triangle& triangle) {
    stream << "(TriangleIndex; PointIndex)" << triangle.TableIndex << "; ";
    // Each corner is dereferenced, so all three must be set. Triangle 7 on the vertices 1, 2 and 3
    // gives "7; 1, 2, 3" after the label.
    for (int i = 0; i < 3; ++i) stream << (i ? ", " : "") << triangle.Vertex[i]->TableIndex;
}

template <>
void ArgumentContent(std::ostream& stream, const Data::Cloud::GCloud& cloud) {
    stream << "(PointNumber)" << CoreOf(cloud).GetNumber();
}
template <>
void ArgumentContent(std::ostream& stream, const Data::Cloud::PointCloud& cloud) {
    ArgumentContent(stream, cloud.Convert());
}
template <>
void ArgumentContent(std::ostream& stream, const Data::Surface::GPolyhedron& mesh) {
    // A cube of 8 vertices and 12 triangles ends in "8;12".
    stream << "(VertexNumber;TriangleNumber)" << mesh.Vertices.size() << ";" << mesh.Triangles.size();
}

template <>
void ArgumentContent(std::ostream& stream, const Data::Surface::Mesh& mesh) {
    ArgumentContent(stream, mesh.Convert());
}

template <>
void ArgumentContent(std::ostream& stream, const General::KylString& text) {
    stream << text;
}

template <>
void ArgumentContent(std::ostream& stream, const GPointDouble& point) {
    WriteTriple(stream, "(Point)", point);
}

template <>
void ArgumentContent(std::ostream& stream, const GVector3& vector) {
    WriteTriple(stream, "(Vector)", vector);
}

template <>
void ArgumentContent(std::ostream& stream, const Matrix3x3& matrix) {
    stream << "(Matrix)" << Rows(matrix);
}

template <>
void ArgumentContent(std::ostream& stream, const Matrix3x4& matrix) {
    // Rows takes a Matrix3x3, so it shows nine of the numbers; the remaining three follow after
    // the semicolon.
    stream << "(Matrix;Vector)" << Rows(matrix) << ";" << Row(matrix.t);
}

template <>
void ArgumentContent(std::ostream& stream, const Unit::Radian& angle) {
    stream << "(Radian)" << angle.Value;
}

namespace Details {

void Write(std::ostream& stream, std::string_view text) { stream << text; }
void Write(std::ostream& stream, double number) { stream << number; }
// Signed and unsigned numbers have their own overloads, so that neither a negative number nor one
// beyond the signed range changes its value on the way.
void Write(std::ostream& stream, long long number) { stream << number; }
void Write(std::ostream& stream, unsigned long long number) { stream << number; }
// Reads nothing at the address. As a const void*, even a pointer to char isn't taken for text.
void WriteAddress(std::ostream& stream, const void* pointer) { stream << pointer; }

// "... SignatureOf() [with auto Value = kyl::Side::Left; std::string_view = ...]". A number without an enumerator
// stands there as "(kyl::Side)7".
void WriteEnumerator(std::ostream& stream, std::string_view signature) {
    constexpr std::string_view before = "Value = ";
    const std::size_t start = signature.find(before);
    if (start == std::string_view::npos) return;
    signature.remove_prefix(start + before.size());
    // Nothing is written for a bare number either; the cut at the last colon would make "Side)7"
    // of it.
    if (signature.starts_with('(')) return;
    // This cut has to come before the search for the last colon, which would else find the one in
    // "std::string_view" further on. With neither sign present, the whole rest stays.
    signature = signature.substr(0, signature.find_first_of(";]"));
    // For a name without a scope rfind gives npos, and npos + 1 wraps round to 0, so the whole
    // name is written.
    stream << signature.substr(signature.rfind(':') + 1);
}

// Names and parameters are paired by position alone. Each comma ends a name, so none may contain
// one, or the later names shift against their values. The blank after a comma stays with the next
// name: "count, step" with 3 and 0.5 gives "count=3, step=0.5".
void WriteParameterValues(std::ostream& stream, std::string_view names, std::initializer_list<Parameter> parameters) {
    const char* separator = "";
    for (const Parameter& parameter : parameters) {
        const std::string_view name = names.substr(0, names.find(','));
        // The last name has no comma behind it; the minimum keeps the removal from running past
        // the end. Once the names are used up, further values get an empty name.
        names.remove_prefix(std::min(name.size() + 1, names.size()));
        stream << separator << name << "=";
        parameter.write(stream, parameter.value);
        separator = ",";
    }
}

}  // namespace Details
}  // namespace kyl::DebugTool
