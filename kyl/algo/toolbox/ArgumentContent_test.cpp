/*
 * Pins down the text that ListArguments writes for values of many types, from plain numbers to
 * planes, boxes and triangles. TextOf turns one value into its text, and a table pairs each text
 * with the expected one, so a further type needs just another row. The second test covers how the
 * names in one string are matched with the arguments.
 */
#include "kyl/foundation/ArgumentContent.h"

#include <gtest/gtest.h>

#include <sstream>

#include "kyl/data/feature/fitted/FPlane.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/primitive/MeshVertex.h"
#include "kyl/data/primitive/Triangle.h"
#include "kyl/graphics/GCompSelClippingPlane.h"
#include "kyl/math/Matrix3x4.h"
#include "kyl/platform/Progress.h"
#include "kyl/platform/Small.h"
#include "kyl/platform/table/TableSimple.h"

namespace kyl::DebugTool {
namespace {

using namespace Math::Algebra;

// Right is 3 so that 1 and 2 lie in a gap between named values: Side(2) must give a bare "(enum)",
// just like Side(99) beyond the last name.
enum class Side { Left, Right = 3 };
enum Old { OldFirst, OldSecond };

struct Edge : TrackableObject {
    void WriteTrace(std::ostream& stream) const override { stream << "edge"; }
};

// Lists the value under the name "x" and cuts off the first two characters, so "x=65" gives "65".
// Naming T explicitly, as with GFeature, passes a derived object as its base.
template <class T>
std::string TextOf(const T& value) {
    std::ostringstream stream;
    ListArguments(stream, "x", value);
    return stream.str().substr(2);
}

TEST(ArgumentContent, TextsOfValues) {
    Data::Primitive::MeshVertex corners[3];
    Data::Primitive::Triangle triangle;
    // Links each corner to the triangle and numbers it in one go. The indices 7, 8 and 9 differ
    // from the loop's and from the triangle's own 5, so a mix-up would show.
    for (unsigned i = 0; i < 3; ++i) (triangle.Vertex[i] = &corners[i])->TableIndex = 7 + i;
    triangle.TableIndex = 5;
    const Matrix3x3 matrix(1, 2, 3, 4, 5, 6, 7, 8, 9);
    const std::string rows = "[[1.000,2.000,3.000], [4.000,5.000,6.000], [7.000,8.000,9.000]]";
    const std::vector<int> three(3);
    const Data::Feature::FPlane plane({1, 2, 3}, {0, 0, 1});
    General::Thermometer gauge;
    std::ostringstream address;
    // The address differs from run to run, so the expected text is made here by the stream itself.
    address << static_cast<const void*>(&gauge);
    Collection::TableSimpleOf<Edge> table;
    Edge edge;
    table.Add(&edge);

    const std::pair<std::string, std::string> cases[] = {
        {TextOf(true), "1"},
        {TextOf(std::uint8_t(65)), "65"},
        {TextOf(-3), "-3"},
        {TextOf(~0ull), "18446744073709551615"},
        {TextOf(1e-5), "1e-05"},
        {TextOf(1234567.0f), "1.23457e+06"},
        {TextOf("text"), "text"},
        {TextOf(std::string("text")), "text"},
        {TextOf(General::KylString("é")), "é"},
        {TextOf(Side::Right), "(enum)Right"},
        {TextOf(Side(2)), "(enum)"},
        {TextOf(Side(99)), "(enum)"},
        {TextOf(OldSecond), "(enum)OldSecond"},
        {TextOf(std::optional<Side>(Side::Left)), "(optional)(enum)Left"},
        {TextOf(std::optional<double>()), "(optional)nullopt"},
        {TextOf(&gauge), "(pointer)" + address.str()},
        {TextOf(static_cast<const GPointDouble*>(nullptr)), "(pointer)nullptr"},
        {TextOf(&three), "(pointer)(eastl::vector::size)3"},
        {TextOf(std::array<double, 2>()), "(eastl::array::size)2"},
        {TextOf(table), "(kyl::Collection::TableSimpleOf::size)1"},
        {TextOf(edge), "edge"},
        {TextOf(Unit::Radian{0.5}), "(Radian)0.5"},
        {TextOf(GPointDouble(1, 2, 3.25)), "(Point)1, 2, 3.25"},
        {TextOf(GVector3(0, 0, -1)), "(Vector)0, 0, -1"},
        {TextOf(matrix), "(Matrix)" + rows},
        {TextOf(Matrix3x4(matrix, GVector3(1, 0, -1))), "(Matrix;Vector)" + rows + ";[1.000,0.000,-1.000]"},
        {TextOf(Data::Primitive::GBBox({0, 1, 2}, {3, 4, 5})), "(LowerPoint)0, 1, 2 / (UpperPoint)3, 4, 5"},
        {TextOf<Data::Feature::GFeature>(plane),
         "(Feature::Type)3 / (Feature::Center)1, 2, 3 / (Feature::Normal)0, 0, 1 / (Feature::XDir)1, 0, 0"
         " / (Feature::YDir)0, 1, 0"},
        {TextOf(Graphics::GCompSelClippingPlane()), "(GCompSelClippingPlane::size)0"},
        {TextOf(corners[1]), "(Vertex)8"},
        {TextOf(&triangle), "(pointer)(TriangleIndex; PointIndex)5; 7, 8, 9"},
    };
    for (const auto& [text, expected] : cases) EXPECT_EQ(text, expected);
}

TEST(ArgumentContent, NamesKeepTheBlankBehindTheComma) {
    std::ostringstream stream;
    ListArguments(stream, "a.X, b,c", 1, 2, 3);
    // No names and no arguments must add nothing to the stream, not even a separator.
    ListArguments(stream, "");
    EXPECT_EQ(stream.str(), "a.X=1, b=2,c=3");
}

}  // namespace
}  // namespace kyl::DebugTool
