// The text of arguments in the trace of a call. KYL_TRACE of Algorithm.h writes them.
//
// Numbers are written as numbers, and an enumerator by its name. Texts, pointers, optionals, containers and the types
// listed below are known too. Another type that algorithms take brings its text along, declared beside the type:
//
//     template <>
//     void DebugTool::ArgumentContent(std::ostream& stream, const EdgeQueue& queue);
#pragma once

#include <array>
#include <bit>
#include <initializer_list>
#include <iosfwd>
#include <memory>
#include <optional>
#include <string_view>
#include <type_traits>
#include <utility>
#include <vector>

#include "kyl/Fwd.h"

namespace kyl {
namespace Collection {
// These types are only declared, as references and template arguments need no definition;
// WriteParameterValue needs the full type only where it calls a member.
template <class T>
class TableClusterOf;
template <class T>
class TableSimpleOf;
}  // namespace Collection
namespace Data {
namespace Feature {
class GFeature;
}
namespace Primitive {
struct VertexBase;
}  // namespace Primitive
namespace Surface {
namespace IteratorDetails {
template <class Element, int IsConst>
class MeshRangeImpl;
}
}  // namespace Surface
}  // namespace Data
namespace General {
class KylString;
}  // namespace General
namespace Graphics {
class GCompSelClippingPlane;
}
namespace Scanner {
class Trajectory;
}
namespace Unit {
struct Radian;
}
}  // namespace kyl

namespace kyl::DebugTool {

// The general template is only declared here. A type's specialization must be declared before the
// first call that would use the general one, since C++ forbids specializing a template after such
// a use.
template <class T>
void ArgumentContent(std::ostream& stream, const T& value);

template <>
void ArgumentContent(std::ostream& stream, const Data::Cloud::GCloud& cloud);
template <>
void ArgumentContent(std::ostream& stream, const Data::Cloud::PointCloud& cloud);
template <>
void ArgumentContent(std::ostream& stream, const Data::Feature::GFeature& feature);
template <>
void ArgumentContent(std::ostream& stream, const Data::Line::GMultiLine& line);
template <>
void ArgumentContent(std::ostream& stream, const Data::Line::Multiline& line);
template <>
void ArgumentContent(std::ostream& stream, const Data::Primitive::GBBox& box);
template <>
void ArgumentContent(std::ostream& stream, const Data::Primitive::MeshVertex& vertex);
template <>
void ArgumentContent(std::ostream& stream, const Data::Primitive::Triangle& triangle);
template <>
void ArgumentContent(std::ostream& stream, const Data::Primitive::VertexBase& vertex);
template <>
void ArgumentContent(std::ostream& stream, const Data::Surface::GPolyhedron& mesh);
template <>
void ArgumentContent(std::ostream& stream, const Data::Surface::Mesh& mesh);
template <>
void ArgumentContent(std::ostream& stream, const General::KylString& text);
template <>
void ArgumentContent(std::ostream& stream, const Graphics::GCompSelClippingPlane& planes);
template <>
void ArgumentContent(std::ostream& stream, const Math::Algebra::GPointDouble& point);
template <>
void ArgumentContent(std::ostream& stream, const Math::Algebra::GVector3& vector);
template <>
void ArgumentContent(std::ostream& stream, const Math::Algebra::Matrix3x3& matrix);
template <>
void ArgumentContent(std::ostream& stream, const Math::Algebra::Matrix3x4& matrix);
template <>
void ArgumentContent(std::ostream& stream, const Scanner::Trajectory& trajectory);
template <>
void ArgumentContent(std::ostream& stream, const Unit::Radian& angle);

// Of a container: stands before the number of its elements.
template <class T>
inline constexpr const char* SizeLabel = nullptr;
// Matches vectors with the standard allocator only. A vector with another one has a null label and
// falls through to the later branches of WriteParameterValue.
template <class T>
inline constexpr const char* SizeLabel<std::vector<T>> = "(eastl::vector::size)";
template <class T, std::size_t N>
inline constexpr const char* SizeLabel<std::array<T, N>> = "(eastl::array::size)";
template <class T>
inline constexpr const char* SizeLabel<Collection::TableClusterOf<T>> = "(kyl::Collection::TableClusterOf::size)";
template <class T>
inline constexpr const char* SizeLabel<Collection::TableSimpleOf<T>> = "(kyl::Collection::TableSimpleOf::size)";
// The ranges are labelled one by one, for each element type with and without const. A range of
// another element type has no label, so its size isn't written through this table.
template <>
inline constexpr const char* SizeLabel<Data::Surface::IteratorDetails::MeshRangeImpl<Data::Primitive::MeshVertex, 0>> =
    "(VertexRange::size)";
template <>
inline constexpr const char* SizeLabel<Data::Surface::IteratorDetails::MeshRangeImpl<Data::Primitive::MeshVertex, 1>> =
    "(ConstVertexRange::size)";
template <>
inline constexpr const char* SizeLabel<Data::Surface::IteratorDetails::MeshRangeImpl<Data::Primitive::Triangle, 0>> =
    "(TriangleRange::size)";
template <>
inline constexpr const char* SizeLabel<Data::Surface::IteratorDetails::MeshRangeImpl<Data::Primitive::Triangle, 1>> =
    "(ConstTriangleRange::size)";

// An object that writes itself into traces.
class TrackableObject {
public:
    virtual ~TrackableObject() = default;
    // WriteParameterValue looks for a callable member of this name, not for this base class, so a
    // class with its own public const WriteTrace is written in the same way.
    virtual void WriteTrace(std::ostream& stream) const = 0;
};

namespace Details {

void Write(std::ostream& stream, std::string_view text);
// Callers cast to exactly one of the three number types. An int would convert equally well to each
// of them, and the call would be ambiguous.
void Write(std::ostream& stream, double number);
void Write(std::ostream& stream, long long number);
void Write(std::ostream& stream, unsigned long long number);
void WriteAddress(std::ostream& stream, const void* pointer);
// Takes the whole signature, not the bare name. It is empty when the value matched none of the
// numbers that were tried.
void WriteEnumerator(std::ostream& stream, std::string_view signature);

// The compiler spells the enumerator's name in this function's signature.
template <auto Value>
constexpr std::string_view SignatureOf() {
    // The text has static storage, so the view stays valid after the return.
    return __PRETTY_FUNCTION__;
}
// No static_cast: an enumeration without a fixed type needn't have the number among its values.
template <class E>
constexpr E ToEnumeration(int number) {
    // The number goes to the underlying type first because bit_cast demands equal sizes: an
    // enumeration over char has one byte, the int has more.
    return std::bit_cast<E>(static_cast<std::underlying_type_t<E>>(number));
}
// Finds at run time which of the listed numbers the value equals, and takes the signature that was
// instantiated for that number.
template <class E, int... Values>
std::string_view SignatureOf(E value, std::integer_sequence<int, Values...>) {
    // Stays empty unless a number matches. The fold stops at the first match: for value 2, the
    // numbers 0 and 1 fail, 2 sets the signature and yields true, and 3 and up are not compared.
    // For value 20 nothing matches.
    std::string_view signature;
    (void)((value == ToEnumeration<E>(Values) && (signature = SignatureOf<ToEnumeration<E>(Values)>(), true)) || ...);
    return signature;
}
// Each number costs one instantiation of SignatureOf per enumeration, so a higher limit lengthens
// the build. With 16, the numbers 0 to 15 are tried.
inline constexpr int NamedEnumerators = 16;  // those from 0 on; others are written without a name

// Picks the first branch that fits the static type, so the order of the tests matters. Pointers
// and optionals come back here with what they hold: a pointer to an int 7 gives "(pointer)" and
// then 7.
template <class T>
void WriteParameterValue(std::ostream& stream, const T& value) {
    // Tested before text, so a const char* is handled as a pointer and a null one never reaches
    // string_view. A string literal arrives as an array, not as a pointer, and is written as text.
    if constexpr (std::is_pointer_v<T>) {
        using Target = std::remove_cv_t<std::remove_pointer_t<T>>;
        Write(stream, "(pointer)");
        // A pointer that isn't null is followed, so it must point to a living object. Targets of
        // type void can't be read and are written by address.
        if (!value)
            Write(stream, "nullptr");
        else if constexpr (std::is_void_v<Target> || std::is_same_v<Target, General::Thermometer>)
            WriteAddress(stream, value);
        else
            WriteParameterValue<Target>(stream, *value);
    } else if constexpr (std::is_convertible_v<const T&, std::string_view>) {
        Write(stream, std::string_view(value));
    } else if constexpr (std::is_floating_point_v<T>) {
        Write(stream, static_cast<double>(value));
    } else if constexpr (std::is_integral_v<T>) {
        // The cast selects one overload of Write for every width. A bool counts as unsigned, so
        // true is written as 1.
        Write(stream, static_cast<std::conditional_t<std::is_signed_v<T>, long long, unsigned long long>>(value));
    } else if constexpr (std::is_enum_v<T>) {
        Write(stream, "(enum)");
        // The sequence holds 0 to 15, the numbers whose names are looked for.
        WriteEnumerator(stream, SignatureOf(value, std::make_integer_sequence<int, NamedEnumerators>()));
    } else if constexpr (requires { value.has_value(); }) {
        Write(stream, "(optional)");
        if (value)
            WriteParameterValue(stream, *value);
        else
            Write(stream, "nullopt");
    } else if constexpr (SizeLabel<T> != nullptr) {
        Write(stream, SizeLabel<T>);
        Write(stream, static_cast<unsigned long long>(value.size()));
    } else if constexpr (requires { value.WriteTrace(stream); }) {
        value.WriteTrace(stream);
    } else {
        // The type is given explicitly, so the specialization must be for exactly T. An object
        // passed as a derived class doesn't use the specialization of its base.
        ArgumentContent<T>(stream, value);
    }
}

// Holds an argument of any type as an address and a function that knows the type again. This lets
// arguments of different types stand in one list. It owns nothing, so the argument must outlive
// it.
struct Parameter {
    const void* value;
    void (*write)(std::ostream& stream, const void* value);

    template <class T>
    static Parameter Of(const T& value) {
        // addressof finds the true address even if the type overloads the & operator. The lambda
        // captures nothing, which is what lets it become a plain function pointer.
        return {std::addressof(value), [](std::ostream& stream, const void* typeless) {
                    WriteParameterValue(stream, *static_cast<const T*>(typeless));
                }};
    }
};
void WriteParameterValues(std::ostream& stream, std::string_view names, std::initializer_list<Parameter> parameters);

}  // namespace Details

// Writes "iParam.Radius=0.5, iParam.Count=3". The names are separated by commas, as they stand in the source.
template <class... Args>
void ListArguments(std::ostream& stream, const char* names, const Args&... args) {
    // The list and the arguments live until the call returns, so the stored addresses hold while
    // it writes. The parameters stand in the order of the arguments. Without arguments the list is
    // empty.
    Details::WriteParameterValues(stream, names, {Details::Parameter::Of(args)...});
}

}  // namespace kyl::DebugTool
