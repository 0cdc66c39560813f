// Both kinds of STL files hold loose triangles, each with its normal and three vertices.
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/io/surface/RecordWriter_internal.h"
#include "kyl/io/surface/stl/StlHeader_internal.h"
#include "kyl/math/GVector3.h"
#include "kyl/platform/TextNumbers.h"

namespace kyl::Data::Surface {

using General::AppendGeneral;
using General::KylString;

namespace {

// The space goes before each number, so the text follows straight on a word such as "vertex", and
// the line ends without a trailing space.
void AppendCoordinates(std::string& text, double x, double y, double z, int precision) {
    for (const double c : {x, y, z}) {
        text += ' ';
        AppendGeneral(text, c, precision);
    }
    text += '\n';
}

}  // namespace

int GPolyhedron::SaveStl(const KylString& path, Thermometer* progress) const {
    IO::RecordWriter file(path, IO::EFileOpenMode::TextWrite);
    General::ThermProgress count(progress, Triangles.size());
    file.Write("solid STL\n");
    const auto appendFacet = [&](std::size_t i, std::string& text) {
        const Triangle& t = *Triangles[i];
        // Taken from the order of the corners, so the normal agrees with the way the triangle
        // runs. Two equal corners give a cross product of zero, written as 0 0 0.
        const GVector3 n = Cross(t.Corner(1) - t.Corner(0), t.Corner(2) - t.Corner(0)).Normalized();
        text += "  facet normal";
        AppendCoordinates(text, n.x, n.y, n.z, 10);
        text += "    outer loop\n";
        for (int k = 0; k < 3; ++k) {
            // Corners get 15 digits, more than the 10 of the normal: enough to keep a double
            // closely, yet 0.1 still comes out as 0.1.
            text += "      vertex";
            AppendCoordinates(text, t.Corner(k).x, t.Corner(k).y, t.Corner(k).z, 15);
        }
        text += "    endloop\n  endfacet\n";
    };
    file.WriteRecords(Triangles.size(), 300, appendFacet, &count);
    file.Write("endsolid STL");
    return file.Finish();
}

int GPolyhedron::SaveStlBin(const KylString& path, Thermometer* progress) const {
    constexpr std::uint32_t ManyTriangles = 100'000;  // fewer are written at once
    IO::RecordWriter file(path, IO::EFileOpenMode::BinaryWriteRead);
    // Small meshes pass no progress on, so the caller's bar isn't moved for them.
    General::ThermProgress count(Triangles.size() < ManyTriangles ? nullptr : progress, Triangles.size());
    file.Write(IO::MakeStlHeader(IO::StlMaker()));
    // Four bytes behind the 80 of the header, so the first record starts at byte 84, where
    // BinaryStlReader looks for it.
    std::string number(4, 0);
    IO::PutBytes(number.data(), Triangles.size());
    file.Write(number);
    const auto putRecord = [&](std::size_t i, char* bytes) {
        const Triangle& t = *Triangles[i];
        const GVector3 n = t.GetNormal(1);
        const GPointDouble &a = t.Corner(0), &b = t.Corner(1), &c = t.Corner(2);
        // Twelve floats of 4 bytes and one 2-byte number make the 50 bytes of a record. The order
        // is that of StlFacet: normal first, then the corners.
        IO::PutBytes(bytes, float(n.x), float(n.y), float(n.z), float(a.x), float(a.y), float(a.z), float(b.x),
                     float(b.y), float(b.z), float(c.x), float(c.y), float(c.z), std::uint16_t(0));
    };
    file.WriteFixedRecords(Triangles.size(), 50, putRecord, &count);
    return file.Finish();
}

}  // namespace kyl::Data::Surface
