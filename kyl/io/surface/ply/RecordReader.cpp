// A large file is cut into pieces that end between two records. All cores count what each piece holds; the sums tell
// where each record belongs, and then all cores parse. Records with lists that aren't faces, and very long ones, are
// left to Record, which reads one at a time from where the others ended.
#include "kyl/io/surface/ply/RecordReader_internal.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <cstring>
#include <utility>

#include "kyl/foundation/TBBHelper.h"
#include "kyl/io/FilePieces_internal.h"
#include "kyl/platform/TextNumbers.h"

namespace kyl::LoaderPLY {

namespace {

// Reads PLY records along two paths that share the same number conversions. Record takes one
// record at a time, while ReadPlainRecords and ReadFaces hand the work to ParseRecords. That one
// counts what each piece holds, adds the counts up, calls prepare, parses on several threads, and
// passes the pieces to take in file order. For binary data Layout finds where records end, and the
// summed counts decide which slots TakeFaces writes. Place carries Offset and Done from round to
// round and ends right before the first record that wasn't read.
template <class T>
T Value(const std::byte* bytes, bool isReversed) {
    // A number in a file may start at any address, so it is copied and not read in place through a
    // pointer that would need alignment.
    std::byte ordered[sizeof(T)];
    std::memcpy(ordered, bytes, sizeof(T));
    if (isReversed) std::reverse(ordered, ordered + sizeof(T));
    T value;
    std::memcpy(&value, ordered, sizeof value);
    return value;
}

// The type's value is the position in the table, so the table must follow the order of DataType.
// Callers turn Unknown away first, as it has no size.
constexpr std::size_t Size(DataType type) {
    constexpr std::size_t sizes[] = {1, 2, 4, 4, 8};
    return sizes[int(type)];
}

inline double Number(const std::byte* bytes, DataType type, bool isUnsigned, bool isReversed) {
    switch (type) {
        case DataType::Byte:
            return isUnsigned ? double(std::uint8_t(*bytes)) : double(std::int8_t(*bytes));
        case DataType::Short:
            return isUnsigned ? double(Value<std::uint16_t>(bytes, isReversed))
                              : double(Value<std::int16_t>(bytes, isReversed));
        case DataType::Int:
            return isUnsigned ? double(Value<std::uint32_t>(bytes, isReversed))
                              : double(Value<std::int32_t>(bytes, isReversed));
        case DataType::Float:
            return double(Value<float>(bytes, isReversed));
        // Double, and whatever else gets here, takes eight bytes. Unknown has to be ruled out
        // before the call.
        default:
            return Value<double>(bytes, isReversed);
    }
}

// Counts and indices have no sign, whatever the file says. What doesn't fit becomes an index that no vertex has.
std::uint32_t ToIndex(double value) {
    // NaN fails both comparisons and ends as 4294967295, as do -1 and 4294967296, while -0.5
    // becomes 0. The range is tested first because converting a double that doesn't fit is
    // undefined.
    return value > -1.0 && value < 4294967296.0 ? std::uint32_t(std::max(value, 0.0)) : ~std::uint32_t(0);
}

// Real numbers go from 0 to 1.
double ToByte(double colour, const PLYElmtProperty& property) {
    const bool isReal = property.Type == DataType::Float || property.Type == DataType::Double;
    // A real 0.5 gives 127.5 and in the end 127; a wide 65535 gives 65535 / 257 = 255.
    const double value = isReal ? colour * 255.0 : property.IsWideColour ? colour / 257.0 : colour;
    // NaN isn't greater than 0, so it becomes 0 as negative numbers do.
    return value > 0.0 ? std::floor(std::min(value, 255.0)) : 0.0;
}

double ToValue(const PLYElmtProperty& property, double number) {
    return IsColour(property.Property) ? ToByte(number, property) : number;
}

}  // namespace

bool IsColour(PropertyType p) {
    // Both tests are ranges of the enum, so a property that is inserted between two colours would
    // be converted like a colour.
    return (p >= PropertyType::Red && p <= PropertyType::Alpha) ||
           (p >= PropertyType::DiffuseRed && p <= PropertyType::DiffuseBlue);
}

// Only Indices is emptied; Values keeps what it had. An empty line is refused, but one with too
// few words still counts as a record.
bool Record::ReadText(std::string_view line, const PLYElement& element) {
    Indices.clear();
    if (line.empty()) return false;
    General::TextScanner words(line);
    for (const PLYElmtProperty& property : element.Properties) {
        // A property that is no list is treated as a list of one. For "3 7 8 9" the first word
        // makes number 3, and the loop then reads 7, 8 and 9 into the same variable, after i was
        // set from it. A count that is too high ends with the words of the line.
        double number = 1.0;
        if (property.IsList && !words.Take(number)) break;
        for (std::uint32_t i = ToIndex(number); i > 0 && words.Take(number); --i) Store(property, number);
    }
    return true;
}

// Only the sizes of what comes before tell where a property begins, so each is taken in file
// order, even if its value isn't wanted. After false, the record may hold parts of the one that
// failed.
bool Record::ReadBinary(FileBytes& file, FileFormat format, const PLYElement& element) {
    const bool isReversed = format == FileFormat::BigEndian;
    Indices.clear();
    for (const PLYElmtProperty& property : element.Properties) {
        if (property.Type == DataType::Unknown) return false;
        const std::size_t size = Size(property.Type);
        // This relies on the order of the enum: values up to NormalZ are stored without ToValue,
        // so no colour may be placed among them.
        if (property.Property <= PropertyType::NormalZ && !property.IsList) {  // most of a vertex
            const std::byte* const bytes = file.Take(size);
            if (!bytes) return false;
            (*this)[property.Property] = Number(bytes, property.Type, property.IsUnsigned, isReversed);
            continue;
        }
        const bool isIndex = property.Property == PropertyType::VertexIndex;
        std::uint32_t count = 1;
        if (property.IsList) {
            if (property.CountType == DataType::Unknown) return false;
            const std::byte* const bytes = file.Take(Size(property.CountType));
            if (!bytes) return false;
            // Counts are read without a sign, so the byte 200 means 200 and not -56.
            count = property.CountType == DataType::Byte ? std::uint32_t(*bytes)
                                                         : ToIndex(Number(bytes, property.CountType, true, isReversed));
        }
        // The limit keeps this single Take at 1020 bytes or less. Longer lists are taken item by
        // item below, so a nonsensical count fails where the file ends instead of asking for
        // gigabytes at once.
        if (isIndex && property.Type == DataType::Int && count <= 255) {  // as nearly all faces are
            const std::byte* const bytes = file.Take(4 * count);
            if (!bytes) return false;
            for (std::uint32_t i = 0; i < count; ++i)
                Indices.push_back(Value<std::uint32_t>(bytes + 4 * i, isReversed));
            continue;
        }
        // Items of a list that isn't of vertices all go to the same slot, where the last one
        // stays.
        for (; count > 0; --count) {
            const std::byte* const bytes = file.Take(size);
            if (!bytes) return false;
            Store(property, Number(bytes, property.Type, property.IsUnsigned || isIndex, isReversed));
        }
    }
    return true;
}

// Indices are appended while other values replace what is in their slot, which is why both readers
// clear Indices at the start of a record.
inline void Record::Store(const PLYElmtProperty& property, double number) {
    if (property.Property == PropertyType::VertexIndex) {
        Indices.push_back(ToIndex(number));
    } else {
        Values[std::size_t(property.Property)] = ToValue(property, number);
    }
}

namespace {

using Multithread::Indices;
using Multithread::TBBHelper::ParallelForEach;

std::uint32_t CountOf(const std::byte* bytes, DataType type, bool isReversed) {
    return type == DataType::Byte ? std::uint32_t(*bytes) : ToIndex(Number(bytes, type, true, isReversed));
}

// Serves for what one piece holds as well as for the sum of the pieces before it. Once HasOthers
// is set, it stays set in all later sums.
struct Amount {
    std::size_t Records = 0, Corners = 0;
    bool HasOthers = false;  // faces that are no triangles

    Amount& operator+=(const Amount& more) {
        Records += more.Records;
        Corners += more.Corners;
        HasOthers |= more.HasOthers;
        return *this;
    }
};

// Where the lists of binary records begin and end.
class Layout {
public:
    // Sizes add up in m_After until a list takes the sum as its Before and the count starts again
    // at 0. A byte, a list of ints with a byte as count, and a float give Before 1, CountSize 1,
    // ItemSize 4 and m_After 4. It stops at the first unknown type, and then only IsKnown means
    // anything.
    Layout(const PLYElement& element, bool isReversed) : m_IsReversed(isReversed) {
        for (const PLYElmtProperty& property : element.Properties) {
            m_IsKnown = m_IsKnown && property.Type != DataType::Unknown &&
                        !(property.IsList && property.CountType == DataType::Unknown);
            if (!m_IsKnown) return;
            if (property.IsList)
                m_Lists.push_back({std::exchange(m_After, 0), property});
            else
                m_After += Size(property.Type);
        }
    }
    bool IsKnown() const { return m_IsKnown; }
    bool HasLists() const { return !m_Lists.empty(); }

    // Of the first record; more than the bytes that are there when it doesn't end within them. Also gives the vertices
    // of a face.
    std::size_t GetLength(std::string_view bytes, std::string_view* vertices = nullptr) const {
        std::size_t at = 0;
        for (const List& list : m_Lists) {
            at += list.Before;
            // Even the count may be cut off. The answer only has to be greater than the size, as
            // Skip compares the two.
            if (at + list.CountSize > bytes.size()) return bytes.size() + 1;
            const auto* const count = reinterpret_cast<const std::byte*>(bytes.data()) + at;
            at += list.CountSize;
            // A triangle with a byte as count and ints as indices gives 3 * 4 = 12 here, and 13
            // with its count.
            const std::size_t size = CountOf(count, list.Property.CountType, m_IsReversed) * list.ItemSize;
            // The view is set only if the whole list is there, so it can't reach past the bytes.
            if (vertices && list.IsOfVertices() && at + size <= bytes.size()) *vertices = bytes.substr(at, size);
            at += size;
        }
        return at + m_After;
    }
    // Takes up to so many whole records out of the bytes.
    Amount Skip(std::string_view& bytes, std::size_t most) const {
        const std::size_t indexSize = HasIndices() ? GetIndexList().ItemSize : 1;
        // With a single list whose count is one byte, that byte alone decides the length of a
        // record. Equal bytes then mean equal lengths, and GetLength needn't be called again.
        const bool isSimple = m_Lists.size() == 1 && m_Lists[0].CountSize == 1;
        const std::size_t place = isSimple ? m_Lists[0].Before : 0;
        Amount all;
        std::string_view vertices;
        for (std::size_t length = 0; all.Records < most && !bytes.empty();) {
            if ((length = GetLength(bytes, &vertices)) > bytes.size()) break;
            const char first = bytes[place];
            std::size_t count = 0;
            // A run of 1000 triangles of 13 bytes adds 1000 records and 3000 corners at once, and
            // no others, since 12 bytes are three ints. Looking at bytes[place] stays within
            // bounds because a record is longer than place.
            do {  // mostly all lists are as long as the first one
                bytes.remove_prefix(length);
                ++count;
            } while (isSimple && all.Records + count < most && bytes.size() >= length && bytes[place] == first);
            all += {count, count * (vertices.size() / indexSize), vertices.size() != 3 * indexSize};
        }
        return all;
    }

    // Whether the vertices of a face are one list.
    bool HasIndices() const { return std::ranges::count_if(m_Lists, &List::IsOfVertices) == 1; }
    // Takes so many faces out of the bytes. Those before have so many corners.
    void TakeFaces(std::string_view& bytes, const Amount& before, std::size_t count, FaceList& faces) const {
        // The slots follow from what comes before, so threads write to separate ranges and need no
        // lock: after 100 triangles, face 100 fills Indices 300 to 302 and ends at 303. The bytes
        // must hold that many whole records, as Skip has found; lengths aren't checked again.
        const List& list = GetIndexList();
        std::size_t corner = before.Corners;
        std::string_view vertices;
        for (std::size_t i = before.Records; i < before.Records + count; ++i) {
            bytes.remove_prefix(GetLength(bytes, &vertices));
            assert(corner + vertices.size() / list.ItemSize <= faces.Indices.size());  // as many as were counted
            const auto* item = reinterpret_cast<const std::byte*>(vertices.data());
            for (const auto* const end = item + vertices.size(); item != end; item += list.ItemSize)
                faces.Indices[corner++] = list.Property.Type == DataType::Int
                                              ? Value<std::uint32_t>(item, m_IsReversed)
                                              : ToIndex(Number(item, list.Property.Type, true, m_IsReversed));
            // Ends stays empty as long as all faces are triangles, and then there is nothing to
            // note.
            if (!faces.Ends.empty()) faces.Ends[i] = corner;
        }
    }

private:
    // The two sizes are derived from Property, which therefore has to be declared before them.
    struct List {
        std::size_t Before;  // bytes between the list before and this one
        PLYElmtProperty Property;
        std::size_t CountSize = Size(Property.CountType), ItemSize = Size(Property.Type);
        bool IsOfVertices() const { return Property.Property == PropertyType::VertexIndex; }
    };
    // HasIndices must be true, or this would dereference the end of the lists.
    const List& GetIndexList() const { return *std::ranges::find_if(m_Lists, &List::IsOfVertices); }

    std::vector<List> m_Lists;
    std::size_t m_After = 0;  // bytes behind the last list
    bool m_IsReversed, m_IsKnown = true;
};

// What a piece of a file holds.
struct Parsed {
    // Bytes counts only those of records that were read. If it is less than the size of the piece,
    // ParseRecords stops there.
    std::size_t RecordCount = 0, Bytes = 0;
    bool IsBroken = false;       // the next record can't be read at all
    std::vector<double> Values;  // of all properties, record after record
    // One entry per line of text, as lines may be short. Binary records all have the same number
    // of values and leave this empty.
    std::vector<std::uint32_t> ValueCounts;
    // Working space for whichever thread parses the piece, so that threads don't share a record.
    // Clear leaves it alone.
    Record Last;
    FaceList Faces;

    // The same objects serve in each round of ParseRecords, so leftovers have to go before a piece
    // is parsed.
    void Clear() {
        RecordCount = Bytes = 0;
        IsBroken = false;
        Values.clear();
        ValueCounts.clear();
        Faces.Indices.clear();
        Faces.Ends.clear();
    }
    // parse(line, this) is false for a line that can't be read at all.
    template <class Parse>
    void ReadLines(const IO::FilePieces& file, std::string_view& text, std::size_t most, const Parse& parse) {
        // The text moves on only after its line was parsed. A broken line is in neither
        // RecordCount nor Bytes, so Place ends right before it.
        for (std::string_view rest = text, line; RecordCount < most && file.TakeLine(rest, line); ++RecordCount) {
            IsBroken = !parse(line, *this);
            if (IsBroken) return;
            text = rest;
        }
    }
};

// When it is known how much there is before the end of each piece, prepare(all) is called, and parse(before, text,
// most, parsed) reads the records of a piece. Then take(pieces) gets what was parsed. Without a layout, records are
// lines.
template <class Prepare, class Parse, class Take>
void ParseRecords(const IO::FilePath& path, const Layout* layout, const PLYElement& element, Place& place,
                  const Prepare& prepare, const Parse& parse, const Take& take) {
    constexpr std::size_t UsualNumber = 16;         // characters
    constexpr std::size_t LongestRecord = 1 << 20;  // of those that are read here
    // Binary records without lists are all equally long. 0 stands for text and for records with
    // lists, which have to be counted one by one.
    const std::size_t fixedSize = layout && !layout->HasLists() ? layout->GetLength({}) : 0;
    // An estimate: with three properties it is 16 * 4 = 64 bytes for each record.
    const std::size_t usualSize = fixedSize ? fixedSize : UsualNumber * (element.Properties.size() + 1);
    const auto afterRecords = [&](std::string_view text) {
        // Gives the bytes that whole records take up, so 0 while not even the first is complete.
        // Beyond LongestRecord it gives the whole text instead. No record is counted in such a
        // piece, none of its bytes are used, and that ends the loop below.
        std::string_view rest = text;
        layout->Skip(rest, text.size());
        return rest.size() == text.size() && text.size() > LongestRecord ? text.size() : text.size() - rest.size();
    };
    const auto findCut =
        fixedSize ? IO::FilePieces::AfterRecords(fixedSize) : IO::FilePieces::FindCut(std::ref(afterRecords));
    IO::FilePieces file(path, place.Offset, std::uint64_t(element.Count) * usualSize);
    std::vector<Parsed> all(IO::FilePieces::MostAtOnce);
    Amount before;
    for (bool isWhole = true; place.Done < element.Count && isWhole && !place.IsBroken;) {
        // Records are still due here, so running out of pieces means that the file is too short.
        if (!(layout ? file.Next(findCut) : file.NextLines())) {
            place.IsBroken = true;
            return;
        }
        const std::size_t count = file.GetCount();
        std::vector<Amount> ends(count + 1, before);  // of the pieces; at first, how much each has
        const auto countPiece = [&](std::size_t i, std::string_view text) {
            // A piece can't know what the others hold, so each may count up to all that is left.
            // The sum can therefore exceed element.Count.
            std::size_t left = element.Count - place.Done;
            if (layout) return void(ends[i + 1] = layout->Skip(text, left));
            ends[i + 1] = {};
            for (std::string_view line; left > 0 && file.TakeLine(text, line); --left) ++ends[i + 1].Records;
        };
        const auto parsePiece = [&](std::size_t i, std::string_view text) {
            // The surplus is cut off here. With 100 records in the element, a piece between 90 and
            // 110 parses 10, and one that begins at 100 parses none.
            const std::size_t size = text.size(), end = std::min<std::size_t>(ends[i + 1].Records, element.Count);
            all[i].Clear();
            if (ends[i].Records < end) parse(ends[i], text, end - ends[i].Records, all[i], file);
            // What parse removed from the front of the text is what it has used.
            all[i].Bytes = size - text.size();
        };
        const auto sumUp = [&] {
            for (std::size_t i = 0; i < count; ++i) {
                // Pieces with 5, 7 and 4 records turn ends from 0, 5, 7, 4 into 0, 5, 12, 16. Then
                // ends[i] is what comes before piece i.
                const Amount own = std::exchange(ends[i + 1], ends[i]);
                ends[i + 1] += own;
            }
            // This must come after all counting and before any parsing, because the threads may
            // write into arrays that are resized here.
            prepare(ends.back());
        };
        if (fixedSize) {
            // The size alone gives the count, so one pass over the pieces is enough.
            for (std::size_t i = 0; i < count; ++i) ends[i + 1] = {file.Get(i).size() / fixedSize};
            sumUp();
            file.ForEach(parsePiece);
        } else {
            // No piece can be parsed before all are counted, as its slots depend on those before
            // it. Hence the second pass.
            file.ForEach(countPiece);
            sumUp();
            ParallelForEach(Indices<std::size_t>(0, count, 1), [&](std::size_t i) { parsePiece(i, file.Get(i)); });
        }
        before = ends.back();
        std::size_t taken = 0;
        // Goes up to and including the first piece that wasn't used up. Later ones aren't taken,
        // since Place has to describe one run of records without gaps.
        while (taken < count && isWhole) {
            const Parsed& parsed = all[taken];
            place.Done += std::uint32_t(parsed.RecordCount);
            place.Offset += std::int64_t(parsed.Bytes);
            place.IsBroken = parsed.IsBroken;
            // Else it is the end of the element, or a record that is read by itself.
            isWhole = parsed.Bytes == file.Get(taken++).size();
        }
        take(std::span<const Parsed>(all).first(taken));
    }
}

constexpr auto PrepareNothing = [](const Amount&) {};

}  // namespace

void ReadPlainRecords(const IO::FilePath& path, FileFormat format, const PLYElement& element, Place& place, Order order,
                      const std::function<void(std::size_t, const Record&)>& add, General::ThermProgress& progress) {
    const std::vector<PLYElmtProperty>& properties = element.Properties;
    const bool isText = format == FileFormat::Text, isReversed = format == FileFormat::BigEndian;
    const Layout layout(element, isReversed);
    // Leaves place as it was. An index is refused even outside a list, because values go straight
    // to their slots here and not to Indices. Text gets by without a known type, as only its words
    // are read.
    if (std::ranges::any_of(properties, [&](const PLYElmtProperty& p) {
            return p.IsList || p.Property == PropertyType::VertexIndex || (!isText && p.Type == DataType::Unknown);
        }))
        return;
    // Text can't be added from the threads: a short line needs numbers of the record before, which
    // may be in another piece.
    const bool isAddedAtOnce = order == Order::Any && !isText;
    const auto parseLine = [&](std::string_view line, Parsed& parsed) {
        General::TextScanner words(line);
        const std::size_t before = parsed.Values.size();
        double value = 0.0;
        for (auto p = properties.begin(); p != properties.end() && words.Take(value); ++p)
            parsed.Values.push_back(ToValue(*p, value));
        parsed.ValueCounts.push_back(std::uint32_t(parsed.Values.size() - before));
        return !line.empty();
    };
    const auto parse = [&](const Amount& before, std::string_view& text, std::size_t most, Parsed& parsed,
                           const IO::FilePieces& file) {
        if (isText) return parsed.ReadLines(file, text, most, parseLine);
        const auto* bytes = reinterpret_cast<const std::byte*>(text.data());
        // There is no check for the end of the bytes: ParseRecords asks for no more records than
        // the size of the piece divided by that of a record.
        for (; parsed.RecordCount < most; ++parsed.RecordCount) {
            for (const PLYElmtProperty& property : properties) {
                const double value = ToValue(property, Number(bytes, property.Type, property.IsUnsigned, isReversed));
                bytes += Size(property.Type);
                if (isAddedAtOnce)
                    parsed.Last[property.Property] = value;
                else
                    parsed.Values.push_back(value);
            }
            if (isAddedAtOnce) add(before.Records + parsed.RecordCount, parsed.Last);
        }
        text.remove_prefix(most * layout.GetLength({}));
    };
    // It outlives the pieces and rounds, so a short line can fall back on the record before it
    // wherever that was parsed. After "1 2 3", the line "4 5" gives 4, 5 and 3.
    Record record;
    std::size_t added = place.Done;
    const auto take = [&](std::span<const Parsed> pieces) {
        progress.Progress(place.Done, General::ProgressMode::Position);
        if (isAddedAtOnce) return;
        for (const Parsed& parsed : pieces) {
            const double* value = parsed.Values.data();
            for (std::size_t i = 0; i < parsed.RecordCount; ++i) {
                const std::size_t count = isText ? parsed.ValueCounts[i] : properties.size();
                for (std::size_t k = 0; k < count; ++k) record[properties[k].Property] = *value++;
                add(added++, record);
            }
        }
    };
    ParseRecords(path, isText ? nullptr : &layout, element, place, PrepareNothing, parse, take);
}

void ReadFaces(const IO::FilePath& path, FileFormat format, const PLYElement& element, Place& place, FaceList& faces) {
    if (format == FileFormat::Text) {
        const auto parseLine = [&](std::string_view line, Parsed& parsed) {
            // ReadText clears Indices, and nothing else of Last is used, so no face depends on the
            // one before.
            if (!parsed.Last.ReadText(line, element)) return false;
            parsed.Faces.Add(parsed.Last.Indices);
            return true;
        };
        const auto parse = [&](const Amount&, std::string_view& text, std::size_t most, Parsed& parsed,
                               const IO::FilePieces& file) { parsed.ReadLines(file, text, most, parseLine); };
        // Each piece has collected its own faces; appending them in the order of the pieces
        // restores that of the file.
        const auto take = [&](std::span<const Parsed> pieces) {
            for (const Parsed& parsed : pieces) faces.Append(parsed.Faces);
        };
        return ParseRecords(path, nullptr, element, place, PrepareNothing, parse, take);
    }

    const Layout layout(element, format == FileFormat::BigEndian);
    // Slots are counted from 0, so faces must be empty at the start. Records with no list of
    // vertices, or with two, also end here with place unchanged.
    if (!layout.IsKnown() || !layout.HasIndices() || faces.GetCount() > 0) return;
    // The totals include earlier rounds, whose faces therefore stay when the arrays grow. From the
    // first face that is no triangle on, Ends grows in each round too.
    const auto prepare = [&](const Amount& all) {
        if (all.HasOthers && faces.Ends.empty()) faces.ListEnds();
        if (all.HasOthers) faces.Ends.resize(all.Records);
        faces.Indices.resize(all.Corners);
    };
    const auto parse = [&](const Amount& before, std::string_view& bytes, std::size_t count, Parsed& parsed,
                           const IO::FilePieces&) {
        layout.TakeFaces(bytes, before, count, faces);
        parsed.RecordCount = count;
    };
    const auto take = [&](std::span<const Parsed>) {  // what follows the last face may have looked like more of them
        // Cuts the arrays back to the faces that were really parsed. Done has no sign, so 0 needs
        // its own case: 0 - 1 would wrap around.
        faces.Indices.resize(place.Done == 0 ? 0 : faces.GetEnd(place.Done - 1));
        if (!faces.Ends.empty()) faces.Ends.resize(place.Done);
    };
    ParseRecords(path, &layout, element, place, prepare, parse, take);
}

}  // namespace kyl::LoaderPLY
