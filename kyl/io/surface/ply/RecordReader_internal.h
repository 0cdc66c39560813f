// The records of PLY files: each property's value goes into the slot of its name. They are read one after the other, or
// many at once on all cores, when they end where it is easily told.
#pragma once

#include <array>
#include <functional>
#include <vector>

#include "kyl/io/FileBytes_internal.h"
#include "kyl/io/surface/ply/PLYFileLoader.h"
#include "kyl/platform/Progress.h"

namespace kyl::LoaderPLY {

using IO::FileBytes;

bool IsColour(PropertyType p);

struct Record {
    std::array<double, std::size_t(PropertyType::Other) + 1> Values{};  // colours and labels: from 0 to 255
    std::vector<std::uint32_t> Indices;

    double operator[](PropertyType property) const { return Values[std::size_t(property)]; }
    double& operator[](PropertyType property) { return Values[std::size_t(property)]; }

    // False at the end of the file, and for what can't be read. Numbers that are missing in a line of text stay as the
    // last record had them.
    bool Read(FileBytes& file, FileFormat format, const PLYElement& element) {
        std::string_view line;
        if (format != FileFormat::Text) return ReadBinary(file, format, element);
        return file.TakeLine(line) && ReadText(line, element);
    }
    bool ReadText(std::string_view line, const PLYElement& element);

private:
    bool ReadBinary(FileBytes& file, FileFormat format, const PLYElement& element);
    void Store(const PLYElmtProperty& property, double number);
};

// Where an element's records are being read.
struct Place {
    std::int64_t Offset;     // in the file
    std::uint32_t Done = 0;  // records so far
    bool IsBroken = false;   // there is no further one that can be read
};

enum class Order { Any, AsInFile };

// They read what they can, and tell how far they came. For elements without lists: add(i, record) gets record i. In any
// order, several threads call it at once.
void ReadPlainRecords(const IO::FilePath& path, FileFormat format, const PLYElement& element, Place& place, Order order,
                      const std::function<void(std::size_t, const Record&)>& add, General::ThermProgress& progress);
// Faces of all usual forms.
void ReadFaces(const IO::FilePath& path, FileFormat format, const PLYElement& element, Place& place, FaceList& faces);

}  // namespace kyl::LoaderPLY
