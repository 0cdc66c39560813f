// A STEP file (ISO 10303-21, automotive design) is a list of numbered entities that name each other by their numbers.
// After a fixed head come those of the vertices, of the edges and of the faces, so many for each, and at last the shell
// that lists the faces. So every number can be worked out beforehand, and the text is made on all cores.
#include <algorithm>
#include <cassert>
#include <vector>

#include <fmt/format.h>

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/io/cloud/IgesText_internal.h"
#include "kyl/io/Maker_internal.h"
#include "kyl/io/surface/RecordWriter_internal.h"
#include "kyl/math/Vectors_internal.h"
#include "kyl/platform/System.h"
#include "kyl/platform/TextNumbers.h"

namespace kyl::Data::Surface {

using Primitive::NextCorner;

namespace {

using Id = std::uint64_t;

// The longest line that the wrapping below aims for, in characters without the line break.
constexpr std::size_t LineLength = 100;
// The head uses numbers 1 to 13, so the vertices begin at 14. The other three count the entities
// that WriteStepVertex, WriteStepEdges and WriteStepFace add for one record; a face has 11, which
// are face, bound, loop, three oriented edges, plane and the four of a placement. If a writer adds
// or drops an entity, its constant must change with it, or the references to later entities miss
// their targets.
constexpr Id FirstVertex = 14, PerVertex = 2, PerEdge = 5, PerFace = 11;

// ---- Text

// Breaks it at parentheses, commas and semicolons. The line has "used" characters already.
void WriteStepLine(std::string_view line, std::size_t used, std::string& text) {
    constexpr std::string_view Breaks = "(),;";
    assert(line.ends_with(';'));
    // The first line has less room because of what stands before it, and later ones lose a column
    // to their leading space. With 6 characters used, 94 are left: a mark at index 94 no longer
    // fits and begins the next line, while an earlier one stays at the end of this line.
    for (std::size_t room = LineLength - used; line.size() > room; room = LineLength - 1) {
        std::size_t at = line.find_last_of(Breaks, room);
        // A stretch without a mark can't be broken and makes a longer line. The search does find
        // something, since the line ends with a semicolon.
        if (at == line.npos) at = line.find_first_of(Breaks);
        const std::size_t length = at < room ? at + 1 : at;
        text.append(line.substr(0, length)).append("\n ");
        line.remove_prefix(length);
    }
    text.append(line) += '\n';
}

// What stands between the quotes of a string: only printable ASCII may, all else goes by its code.
std::string Escaped(std::string_view utf8) {
    std::string text;
    for (const wchar_t c : Utf8ToWideString(utf8)) {
        // A quote would end the string and a backslash would begin a code, so each of them is
        // doubled. The letter é is U+00E9 and becomes \X2\00E9\X0\, while a character beyond FFFF
        // takes eight digits and \X4\.
        if (c >= ' ' && c <= '~')
            text.append(c == '\'' || c == '\\' ? 2 : 1, char(c));
        else if (c <= 0xFFFF)
            text += fmt::format("\\X2\\{:04X}\\X0\\", unsigned(c));
        else
            text += fmt::format("\\X4\\{:08X}\\X0\\", unsigned(c));
    }
    return text;
}

// Appends entities with consecutive numbers.
class Entities {
public:
    Entities(Id first, std::string& text) : m_Next(first), m_Text(text) {}

    // The number that the next Add will use. In the arguments of an Add it is still the number of
    // the entity being written, so Next() + 1 names the one after it.
    Id Next() const { return m_Next; }

    template <class... Values>
    void Add(fmt::format_string<Values...> format, Values&&... values) {
        m_Line.clear();
        fmt::format_to(std::back_inserter(m_Line), format, std::forward<Values>(values)...);
        Finish();
    }
    void WriteStepPoint(const GPointDouble& p) { AddTriple("CARTESIAN_POINT", GVector3(p)); }
    void WriteStepDirection(const GVector3& unit) { AddTriple("DIRECTION", unit); }
    // Takes four numbers, its own and then those of the origin, the z axis and the x axis. Begun
    // at 42, it refers to #43, #44 and #45, so the three calls after the Add must keep this order.
    void WriteStepPlacement(const GPointDouble& origin, const GVector3& z, const GVector3& x) {
        Add("AXIS2_PLACEMENT_3D('',#{},#{},#{});", m_Next + 1, m_Next + 2, m_Next + 3);
        WriteStepPoint(origin);
        WriteStepDirection(z);
        WriteStepDirection(x);
    }

private:
    void AddTriple(std::string_view type, const GVector3& v) {
        m_Line.assign(type).append("('',(");
        IO::Cloud::FormatIgesReal(v.x, m_Line);
        IO::Cloud::FormatIgesReal(v.y, m_Line += ',');
        IO::Cloud::FormatIgesReal(v.z, m_Line += ',');
        m_Line += "));";
        Finish();
    }
    // What stands before the entity counts towards its first line: "#1234 = " takes 8 columns and
    // leaves 92.
    void Finish() {
        const std::size_t start = m_Text.size();
        General::AppendInteger(m_Text += '#', m_Next++);
        m_Text += " = ";
        WriteStepLine(m_Line, m_Text.size() - start, m_Text);
    }

    Id m_Next;
    std::string& m_Text;
    std::string m_Line;
};

// ---- Numbers

// The edge of neighbour k that runs back along edge k, or -1. A shell can't join faces that disagree about its outside.
int OppositeEdge(const Triangle& t, int k) {
    const int back = EdgeBack(t, k);
    // Where two triangles agree about their outside, the shared edge begins in one at the vertex
    // where it ends in the other. If both begin it at the same vertex, the edge counts as free on
    // both sides, and each triangle writes its own.
    return back >= 0 && t.Neighbor[k]->Vertex[back] != t.Vertex[k] ? back : -1;
}

// An edge is written by the first of its triangles, and runs as it does there.
bool WritesEdge(const Triangle& t, int k) { return OppositeEdge(t, k) < 0 || t.TableIndex < t.Neighbor[k]->TableIndex; }

// Gives the numbers of the entities in the order of the file: vertices, edges by their triangles,
// faces, shell. The constructor passes once over the triangles, and afterwards the object is only
// read, so records can be written in any order. It needs each TableIndex to be the position in the
// mesh's table.
class Numbering {
public:
    explicit Numbering(const GPolyhedron& mesh) {
        // For a single triangle, the edges begin at 14 + 2 * 3 = 20, the face at 20 + 3 * 5 = 35,
        // and the shell follows at 35 + 11 = 46.
        Id next = FirstVertex + PerVertex * mesh.Vertices.size();
        m_FirstEdges.reserve(mesh.Triangles.size());
        for (const Triangle* const t : mesh.Triangles) {
            m_FirstEdges.push_back(next);
            for (int k = 0; k < 3; ++k) {
                if (WritesEdge(*t, k)) next += PerEdge;
                // One free edge is enough to make the whole shell open, and an edge between
                // triangles that face opposite ways is free too.
                if (OppositeEdge(*t, k) < 0) m_IsClosed = false;
            }
        }
        m_FirstFace = next;
    }

    bool IsClosed() const { return m_IsClosed; }
    static Id Vertex(const MeshVertex& v) { return FirstVertex + PerVertex * v.TableIndex; }
    Id Edge(const Triangle& t, int k) const {
        // The neighbour with the lower index has written the edge, so it is asked for the number
        // under its own count of corners. With links that go both ways, this takes one step.
        if (!WritesEdge(t, k)) return Edge(*t.Neighbor[k], OppositeEdge(t, k));
        Id id = m_FirstEdges[t.TableIndex];
        // Skips the edges that this triangle writes before edge k. If its edge 0 belongs to a
        // neighbour, edge 1 has the triangle's first number and edge 2 the one 5 higher.
        for (int before = 0; before < k; ++before) id += WritesEdge(t, before) ? PerEdge : 0;
        return id;
    }
    Id Face(std::size_t index) const { return m_FirstFace + PerFace * index; }
    Id Shell() const { return Face(m_FirstEdges.size()); }

private:
    std::vector<Id> m_FirstEdges;  // of each triangle
    Id m_FirstFace = 0;
    bool m_IsClosed = true;
};

// ---- Geometry. Edges without length and triangles without area get any direction that suits them.

GVector3 UnitOr(const GVector3& v, const GVector3& otherwise) {
    // A vector of zeros gives 0 / 0 here, which isn't finite, and so leads to the other direction.
    // That one is returned as it is and must have length 1 already. For (3e-200, 4e-200, 0) the
    // scaled vector is (0.75, 1, 0) and the result (0.6, 0.8, 0).
    const GVector3 scaled = v / v.MaxAbs();  // whose square neither overflows nor vanishes
    return IsFinite(scaled) ? scaled.Normalized() : otherwise;
}

void WriteStepVertex(const MeshVertex& v, std::string& text) {
    Entities entities(Numbering::Vertex(v), text);
    entities.Add("VERTEX_POINT('',#{});", entities.Next() + 1);
    entities.WriteStepPoint(v.Position);
}

void WriteStepEdges(const Triangle& t, const Numbering& numbers, std::string& text) {
    for (int k = 0; k < 3; ++k) {
        if (!WritesEdge(t, k)) continue;
        const MeshVertex &from = *t.Vertex[k], &to = *t.Vertex[NextCorner(k)];
        const Id edge = numbers.Edge(t, k);
        Entities entities(edge, text);
        entities.Add("EDGE_CURVE('',#{},#{},#{},.T.);", Numbering::Vertex(from), Numbering::Vertex(to), edge + 1);
        entities.Add("LINE('',#{},#{});", edge + 2, edge + 3);
        entities.WriteStepPoint(from.Position);
        entities.Add("VECTOR('',#{},1.0);", edge + 4);
        entities.WriteStepDirection(UnitOr(to.Position - from.Position, GVector3::XDir));
        assert(entities.Next() == edge + PerEdge);
    }
}

void WriteStepFace(const Triangle& t, const Numbering& numbers, std::string& text) {
    const Id face = numbers.Face(t.TableIndex);
    Entities entities(face, text);
    // The bound is at +1, the loop at +2, the three oriented edges at +3 to +5, the plane at +6
    // and its placement from +7. The calls below must follow this order.
    entities.Add("ADVANCED_FACE('',(#{}),#{},.T.);", face + 1, face + 6);
    entities.Add("FACE_OUTER_BOUND('',#{},.T.);", face + 2);
    entities.Add("EDGE_LOOP('',(#{},#{},#{}));", face + 3, face + 4, face + 5);
    // A neighbour's edge runs against this triangle, so it is used with F, which turns it round.
    // The loop then still goes through the corners in their order.
    for (int k = 0; k < 3; ++k)
        entities.Add("ORIENTED_EDGE('',*,*,#{},.{}.);", numbers.Edge(t, k), WritesEdge(t, k) ? 'T' : 'F');
    entities.Add("PLANE('',#{});", face + 7);

    // The plane's x axis goes along the first side. The second side without its share along the
    // first gives "across", and the normal stands upright on both. With corners (0,0,0), (2,0,0)
    // and (1,1,0), along is (1,0,0), across (0,1,0) and the normal (0,0,1).
    const GVector3 side = t.Corner(2) - t.Corner(0);
    const GVector3 along = UnitOr(t.Corner(1) - t.Corner(0), UnitOr(side, GVector3::XDir));
    // The normal of a flat triangle is rounding, and may point anywhere, even along it.
    const GVector3 across = Cross(Cross(along, side), along);
    entities.WriteStepPlacement(t.Corner(0), UnitOr(Cross(along, across), GVector3::FindOrthogonal(along)), along);
    assert(entities.Next() == face + PerFace);
}

// ---- Head and tail

std::string Head(const std::string& path) {
    std::string text = "ISO-10303-21;\nHEADER;\n FILE_DESCRIPTION(('STEP Model'),'1');\n";
    const auto now = Security::TimePoint::Now();
    WriteStepLine(
        fmt::format(" FILE_NAME('Vantrope mesh','{}-{:02}-{:02}T{:02}:{:02}:{:02}',('Author'),('MARDELSTONE'),"
                    "'Vantrope Library STEP processor V1.0','{}','');",
                    now.year, now.month, now.day, now.hour, now.minute, now.second, Escaped(IO::Maker::WebAddress)),
        0, text);
    text += " FILE_SCHEMA(('AUTOMOTIVE_DESIGN'));\nENDSEC;\nDATA;\n";
    text += fmt::format("/*\n\nThis file has been generated by 3DVantrope Library\nMARDELSTONE\n{} {}\n\n*/\n",
                        IO::Maker::WebAddress, IO::Maker::MailAddress);

    // The references between these entities are written out as digits, so one more or one less
    // shifts the others. Tail refers to #3 and #10 as well, and FirstVertex must be the number
    // after the last.
    Entities entities(1, text);
    entities.Add("APPLICATION_PROTOCOL_DEFINITION('draft international standard','automotive_design',1998,#2);");
    entities.Add("APPLICATION_CONTEXT('automotive_design');");
    entities.Add(
        "( GEOMETRIC_REPRESENTATION_CONTEXT(3) GLOBAL_UNCERTAINTY_ASSIGNED_CONTEXT((#7)) "
        "GLOBAL_UNIT_ASSIGNED_CONTEXT((#4,#5,#6)) REPRESENTATION_CONTEXT('','WORKASPACE'));");
    entities.Add("( LENGTH_UNIT() NAMED_UNIT(*) SI_UNIT(.MILLI.,.METRE.));");
    entities.Add("( NAMED_UNIT(*) PLANE_ANGLE_UNIT() SI_UNIT($,.RADIAN.));");
    entities.Add("( NAMED_UNIT(*) SI_UNIT($,.STERADIAN.) SOLID_ANGLE_UNIT());");
    entities.Add("UNCERTAINTY_MEASURE_WITH_UNIT(LENGTH_MEASURE(1.000000E-05),#4,'distance_accuracy_value', '');");
    // Only the name after the last slash or backslash goes into the file. In a path without
    // either, npos + 1 is 0 and the whole path is taken.
    entities.Add("PRODUCT('{0}','{0}','',(#9));", Escaped(path.substr(path.find_last_of("/\\") + 1)));
    entities.Add("PRODUCT_CONTEXT('',#2,'mechanical');");
    entities.Add("PRODUCT_DEFINITION_SHAPE('','',#11);");
    entities.Add("PRODUCT_DEFINITION('UNKNOWN','',#12,#13);");
    entities.Add("PRODUCT_DEFINITION_FORMATION('','',#8);");
    entities.Add("PRODUCT_DEFINITION_CONTEXT('detailed design',#2,'design');");
    assert(entities.Next() == FirstVertex);
    return text;
}

// Eight entities end the file: the shell, its solid or surface model, the definition, the
// representation at shell + 3, and a placement that takes shell + 4 to shell + 7.
std::string Tail(const Numbering& numbers, std::size_t faceCount) {
    const Id shell = numbers.Shell();
    std::string text = fmt::format("#{} = {}_SHELL('',(", shell, numbers.IsClosed() ? "CLOSED" : "OPEN");
    // The list is broken while it grows, by a running count of columns, as it has one reference
    // for each face.
    for (std::size_t i = 0, column = text.size(); i < faceCount; ++i) {
        const std::string reference = fmt::format("#{}{}", numbers.Face(i), i + 1 < faceCount ? "," : "");
        if (column + reference.size() + 1 >= LineLength) {
            text += "\n ";
            column = 2;
        }
        text += reference;
        column += reference.size();
    }
    text += "));\n";

    Entities entities(shell + 1, text);
    if (numbers.IsClosed())
        entities.Add("MANIFOLD_SOLID_BREP('',#{});", shell);
    else
        entities.Add("SHELL_BASED_SURFACE_MODEL('',(#{}));", shell);
    entities.Add("SHAPE_DEFINITION_REPRESENTATION(#10,#{});", shell + 3);
    entities.Add("{}_SHAPE_REPRESENTATION('',(#{},#{}),#3);", numbers.IsClosed() ? "ADVANCED_BREP" : "MANIFOLD_SURFACE",
                 shell + 1, shell + 4);
    entities.WriteStepPlacement({}, GVector3::ZDir, GVector3::XDir);
    return text += "ENDSEC;\nEND-ISO-10303-21;\n";
}

}  // namespace

int GPolyhedron::SaveStep(const General::KylString& path, Thermometer* progress) const {
    General::ThermProgress steps(progress, Vertices.size() + 2.0 * Triangles.size());
    IO::RecordWriter file(path, IO::EFileOpenMode::TextWrite);
    // One coordinate that is infinite or not a number refuses the whole mesh. Returning before
    // Finish leaves no file behind.
    if (!std::ranges::all_of(Vertices, [](const MeshVertex* v) { return IsFinite(GVector3(v->Position)); })) return 1;

    constexpr std::size_t EntityBytes = 60;
    const Numbering numbers(*this);
    file.Write(Head(path.ToUTF8()));
    // Vertices, edges and faces follow in the order in which Numbering counted them. A record
    // needs only its index and the finished numbers, not the text of the records before it.
    file.WriteRecords(
        Vertices.size(), PerVertex * EntityBytes,
        [&](std::size_t i, std::string& text) { WriteStepVertex(*Vertices[i], text); }, &steps);
    file.WriteRecords(
        Triangles.size(), PerEdge * EntityBytes,
        [&](std::size_t i, std::string& text) { WriteStepEdges(*Triangles[i], numbers, text); }, &steps);
    file.WriteRecords(
        Triangles.size(), PerFace * EntityBytes,
        [&](std::size_t i, std::string& text) { WriteStepFace(*Triangles[i], numbers, text); }, &steps);
    file.Write(Tail(numbers, Triangles.size()));
    return file.Finish();
}

}  // namespace kyl::Data::Surface
