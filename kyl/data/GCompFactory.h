// Stored components: which class belongs to which stored type, and how a component is made from a native file.
#pragma once

#include <cstdint>
#include <typeinfo>

#include "kyl/Fwd.h"

namespace kyl::Data {

class GComp;

// The types of component blocks. They stand in files: a number is never given to another class.
struct StoredType {
    enum : std::int16_t {
        Group = 51,
        OldCloud = 52,  // as Cloud; never written
        Polyhedron = 53,
        MultiLine = 54,
        Point = 57,
        Circle = 76,
        MeasuredCircle = 77,
        RoundSlot = 78,
        MeasuredRoundSlot = 79,
        Cylinder = 80,
        MeasuredCylinder = 81,
        SquareSlot = 82,
        MeasuredSquareSlot = 83,
        Plane = 84,
        MeasuredPlane = 85,
        Sphere = 86,
        MeasuredSphere = 87,
        Cone = 88,
        MeasuredCone = 89,
        Line = 92,
        SurfacePoint = 96,
        MeasuredSurfacePoint = 97,
        Camera = 98,
        Cloud = 99,
        MeasuredExtendedSurfacePoint = 101,
        RegularPolygon = 102,
        MeasuredRegularPolygon = 103,
        Contour = 104,
        MeasuredContour = 105,
    };
};

namespace Details {
void RegisterComponent(const std::type_info& type, std::int16_t storedType, GComp* (*create)());
}

// Makes a component class known, so that files that hold it can be read and groups can tell what it is. One static
// object stands in the class's own source:
//     const RegisterComponent<GPointComp> registration(StoredType::Point);
// A class that is read from several types names first the one that it writes.
template <class T>
struct RegisterComponent {
    explicit RegisterComponent(
        std::int16_t storedType, GComp* (*create)() = []() -> GComp* { return new T; }) {
        Details::RegisterComponent(typeid(T), storedType, create);
    }
};

// The stored type of a component's class, 0 when the class isn't registered.
std::int16_t GetStoredType(const GComp& component);

class IGCompFactory {
public:
    static IGCompFactory* GetInstance();  // never null

    // Reads the next component block. Answers a BinCode:
    //   Done     component is new, and the caller's
    //   Failed   there is no component
    //   Ended    the end marker or the end of the stream was met; a component holds what came before it
    //   Skipped  a type that isn't known, without a component; or one with content that isn't known, and is left out
    // Exceptions are reported and passed on; then there is no component either. typeId receives the stored type.
    virtual int ReadComponent(IO::ReadWrite& stream, int& typeId, GComp*& component,
                              General::Thermometer* progress) = 0;
    virtual ~IGCompFactory() = default;

protected:
    static void SetInstance(IGCompFactory* factory);
};

}  // namespace kyl::Data
