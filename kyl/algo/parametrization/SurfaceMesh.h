// A small half-edge mesh of oriented triangles in single precision, with named properties. It only grows, and takes no
// triangle that would spoil it as a manifold. PMPWrapper.h converts meshes to it and back.
//
//     const pmp::Face f = mesh.add_triangle(a, b, c);
//     if (f.is_valid()) mesh.face_property<std::uint32_t>("f:fid")[f] = 7;
#pragma once

#include <any>
#include <array>
#include <cstdint>
#include <map>
#include <ranges>
#include <string>
#include <unordered_map>
#include <vector>

namespace pmp {

template <class Scalar, int Rows, int Columns>
struct Matrix : std::array<Scalar, Rows * Columns> {};
using Point = Matrix<float, 3, 1>;
using TexCoord = Matrix<float, 2, 1>;

float triangle_area(const Point& a, const Point& b, const Point& c);

// The index of an element of one kind; they count from 0, in the order in which they were added.
template <class Kind>
class Handle {
public:
    Handle() = default;  // of no element
    explicit Handle(std::uint32_t index) : m_Index(index) {}
    std::uint32_t idx() const { return m_Index; }
    bool is_valid() const { return m_Index != Invalid; }
    friend bool operator==(Handle, Handle) = default;

private:
    static constexpr std::uint32_t Invalid = 0xFFFF'FFFF;
    std::uint32_t m_Index = Invalid;
};
using Vertex = Handle<struct VertexKind>;
using Halfedge = Handle<struct HalfedgeKind>;
using Face = Handle<struct FaceKind>;

template <class Element>
auto Handles(std::uint32_t count) {  // the first so many
    return std::views::iota(0u, count) | std::views::transform([](std::uint32_t i) { return Element(i); });
}

// A value for each element. It borrows from its mesh, and stays good while that grows. For reading only, T is const.
template <class Element, class T>
class Property {
public:
    using Values = std::conditional_t<std::is_const_v<T>, const std::vector<std::remove_const_t<T>>, std::vector<T>>;

    explicit Property(Values* values = nullptr) : m_Values(values) {}
    explicit operator bool() const { return m_Values != nullptr; }
    decltype(auto) operator[](Element element) const { return (*m_Values)[std::size_t(IndexOf(element))]; }

private:
    static std::uint32_t IndexOf(std::uint32_t index) { return index; }
    template <class Kind>
    static std::uint32_t IndexOf(Handle<Kind> handle) {
        return handle.idx();
    }

    Values* m_Values;
};

// The properties of one kind of element.
template <class Element>
class Properties {
public:
    explicit Properties(std::size_t count = 0) : m_Count(count) {}

    template <class T>
    Property<Element, const T> get(const std::string& name) const {
        const auto found = m_Columns.find(name);
        const auto* const column = found == m_Columns.end() ? nullptr : std::any_cast<Column<T>>(&found->second.column);
        return Property<Element, const T>(column ? &column->values : nullptr);
    }
    template <class T>
    Property<Element, T> get_or_add(const std::string& name, const T& initial) {
        Entry& entry = m_Columns[name];
        if (!std::any_cast<Column<T>>(&entry.column))
            entry = {Column<T>{std::vector<T>(m_Count, initial), initial}, Grow<T>};
        return Property<Element, T>(&std::any_cast<Column<T>&>(entry.column).values);
    }
    void add_element() {
        for (auto& [name, entry] : m_Columns) entry.grow(entry.column);
        ++m_Count;
    }

private:
    template <class T>
    struct Column {
        std::vector<T> values;
        T initial;
    };
    template <class T>
    static void Grow(std::any& erased) {
        Column<T>& column = std::any_cast<Column<T>&>(erased);
        column.values.push_back(column.initial);
    }
    struct Entry {
        std::any column;
        void (*grow)(std::any&) = nullptr;
    };

    std::map<std::string, Entry> m_Columns;
    std::size_t m_Count;
};

class SurfaceMesh {
public:
    Vertex add_vertex(const Point& position);
    // No face, and nothing changes, when a corner is repeated or surrounded by faces already, when an edge has a face
    // on that side, or when the triangle would close a ring around a corner that has further faces. A vertex on a
    // border may have several fans.
    Face add_triangle(Vertex a, Vertex b, Vertex c);

    std::uint32_t vertices_size() const { return std::uint32_t(m_Vertices.size()); }
    std::uint32_t faces_size() const { return std::uint32_t(m_Targets.size() / 3); }
    auto vertices() const { return Handles<Vertex>(vertices_size()); }
    auto faces() const { return Handles<Face>(faces_size()); }
    const Point& position(Vertex v) const { return m_Vertices[v.idx()].position; }

    // Only faces have half-edges. That of a face leads to its first corner.
    Halfedge halfedge(Face f) const { return Halfedge(3 * f.idx()); }
    Halfedge next_halfedge(Halfedge h) const { return Halfedge(h.idx() % 3 == 2 ? h.idx() - 2 : h.idx() + 1); }
    Vertex to_vertex(Halfedge h) const { return m_Targets[h.idx()]; }
    Halfedge find_halfedge(Vertex from, Vertex to) const;  // not valid without one

    // The property of that name and type; else a new one, in place of any of that name, in which all elements, also
    // later ones, start with the initial value. That of the object has one value, at index 0.
    template <class T>
    Property<Vertex, T> vertex_property(const std::string& name, const T& initial = {}) {
        return m_VertexProperties.get_or_add(name, initial);
    }
    template <class T>
    Property<Face, T> face_property(const std::string& name, const T& initial = {}) {
        return m_FaceProperties.get_or_add(name, initial);
    }
    template <class T>
    Property<std::uint32_t, T> object_property(const std::string& name, const T& initial = {}) {
        return m_ObjectProperties.get_or_add(name, initial);
    }
    // These test false when there is none of that name and type.
    template <class T>
    Property<Vertex, const T> get_vertex_property(const std::string& name) const {
        return m_VertexProperties.get<T>(name);
    }
    template <class T>
    Property<Face, const T> get_face_property(const std::string& name) const {
        return m_FaceProperties.get<T>(name);
    }
    template <class T>
    Property<std::uint32_t, const T> get_object_property(const std::string& name) const {
        return m_ObjectProperties.get<T>(name);
    }

private:
    struct VertexRecord {
        Point position;
        std::uint32_t openFans = 0;
        bool isSurrounded = false;
    };

    bool AreEndsOfOneFan(Vertex centre, Vertex first, Vertex last) const;

    std::vector<VertexRecord> m_Vertices;
    std::vector<Vertex> m_Targets;                            // of the half-edges, three for each face
    std::unordered_map<std::uint64_t, Halfedge> m_Halfedges;  // by their two ends
    Properties<Vertex> m_VertexProperties;
    Properties<Face> m_FaceProperties;
    Properties<std::uint32_t> m_ObjectProperties{1};
};

}  // namespace pmp
