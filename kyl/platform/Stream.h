// Binary streams: raw little-endian values, strings and element tables, on a file or on any other source; and the
// blocks that frame components in native files.
//
// Small reads and writes cost little more than copying the bytes, so records are moved value by value.
//
// Writing is buffered: on a full disk a write may succeed and its bytes still be lost. Whoever opened the file learns
// of it from FileContainer::Close, and reports the save as failed when that returns false.
//
// What is read may be damaged. Before memory is taken for a stored count, ask MayHold.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <new>
#include <string>
#include <typeinfo>
#include <utility>
#include <vector>

#include "kyl/Fwd.h"
#include "kyl/platform/FileWindow.h"

namespace kyl::Collection {
class TableCluster;
}
namespace kyl::General {
class KylString;
}  // namespace kyl::General

namespace kyl::IO {

class FileContainer;

// What records of one kind remember about a stream, such as the shared blocks already written to it.
class ReadWritePolicy {
public:
    virtual ~ReadWritePolicy() = default;
};

// Used by one thread at a time, not always the same one. Operations that return an int give 0 on success.
class ReadWrite {
public:
    // What moves the bytes of a source. A source of its own finds itself through GetContext.
    using ReadFunc = std::size_t (*)(ReadWrite& stream, void* data, std::size_t size);         // bytes read
    using WriteFunc = std::size_t (*)(ReadWrite& stream, const void* data, std::size_t size);  // bytes written
    using GetPosFunc = int (*)(ReadWrite& stream, std::int64_t& position);
    using SetPosFunc = int (*)(ReadWrite& stream, std::int64_t position);

    ReadWrite() = default;  // reads and writes fail until it is bound to a file
    // The file must outlive the stream and stay where it is. Its own position moves with the stream.
    ReadWrite(FileContainer& file, ReadFunc read, WriteFunc write, GetPosFunc getPosition = nullptr,
              SetPosFunc setPosition = nullptr);
    // Another source. Functions that are null: the operation fails.
    ReadWrite(void* context, ReadFunc read, WriteFunc write, GetPosFunc getPosition = nullptr,
              SetPosFunc setPosition = nullptr);
    ReadWrite(const ReadWrite&) = delete;
    ReadWrite& operator=(const ReadWrite&) = delete;

    bool InitReadFrom(FileContainer& file);  // false when the file is not open
    bool InitWriteTo(FileContainer& file);

    // The functions of a file. Called directly, they do what the members Read, GetPosition... do, on any source.
    static std::size_t ExampleOfReadFunc(ReadWrite& stream, void* data, std::size_t size);
    static std::size_t ExampleOfWriteFunc(ReadWrite& stream, const void* data, std::size_t size);
    static int ExampleOfGetPosFunc(ReadWrite& stream, std::int64_t& position);
    static int ExampleOfSetPosFunc(ReadWrite& stream, std::int64_t position);

    int ReadNext(void* data, std::size_t size) {
        return m_Window->Take(data, size) || Read(data, size) == size ? 0 : 1;
    }
    int WriteNext(const void* data, std::size_t size) {
        return m_Window->Put(data, size) || Write(data, size) == size ? 0 : 1;
    }
    std::size_t Read(void* data, std::size_t size);  // bytes really read: tells the end from a short read

    bool HasPosition() const;
    int GetPosition(std::int64_t& position);
    int SetPosition(std::int64_t position);

    // Whether count items of that many bytes may still follow: false only when the source is known to be too short.
    bool MayHold(std::uint64_t count, std::uint64_t size);

    // Stored as a 32-bit byte count and UTF-8, whatever the type; a null pointer is stored as an empty text.
    int WriteString(const std::string& text);
    int WriteString(const char* text);
    int WriteString(const wchar_t* text);
    int WriteString(const General::KylString& text);
    int ReadString(std::string& text);  // unchanged on failure
    int ReadString(General::KylString& text);

    // The bytes of the elements and nothing else: the count is stored by the caller.
    int SaveBin(const Collection::TableCluster& table, General::Thermometer* progress);
    // Appends count elements; on failure the table is as before.
    int ExtendReadBin(std::uint64_t count, Collection::TableCluster& table, General::Thermometer* progress);

    // Which layout of a record the stream wants: a table of layouts, the oldest first, gives the last one whose global
    // version is not above the stream's.
    struct GlobalVersionStruct {
        std::int32_t LocalVersion;
        std::int32_t FirstGlobalVersion;  // -1: below every stream's
    };
    std::int32_t GetLocalVersion(const GlobalVersionStruct* table, unsigned count) const;
    void SetGlobalVersion(std::int32_t version) { m_GlobalVersion = version; }  // the newest by default

    // The stream's one object of type P, made by the first call; null when memory is exhausted.
    template <class P>
    static P* GetOrCreatePolicy(ReadWrite& stream) {
        try {
            std::unique_ptr<ReadWritePolicy>& policy = stream.PolicyOf(typeid(P));
            if (!policy) policy = std::make_unique<P>();
            return static_cast<P*>(policy.get());
        } catch (const std::bad_alloc&) {
            return nullptr;
        }
    }

    void* GetContext() const { return m_Context; }

private:
    std::size_t Write(const void* data, std::size_t size);
    std::unique_ptr<ReadWritePolicy>& PolicyOf(const std::type_info& type);

    static FileWindow s_NoWindow;  // always empty

    FileWindow* m_Window = &s_NoWindow;
    FileContainer* m_File = nullptr;
    void* m_Context = nullptr;
    ReadFunc m_Read = nullptr;
    WriteFunc m_Write = nullptr;
    GetPosFunc m_GetPosition = nullptr;
    SetPosFunc m_SetPosition = nullptr;
    std::int32_t m_GlobalVersion = INT32_MAX;
    std::vector<std::pair<const std::type_info*, std::unique_ptr<ReadWritePolicy>>> m_Policies;
};

// Writes a block: a header with its type and length, and what is written to the stream until the block is completed.
// Blocks nest. Throws E_PosFile on a stream without positions, E_PrematureEOF when the header cannot be written.
class FileBlocWrite {
public:
    static constexpr std::int16_t EndMarker = -2;  // the type of a header without content that ends a list of blocks

    FileBlocWrite(ReadWrite& stream, std::int16_t type) : FileBlocWrite(stream) { WriteBloc(type); }
    explicit FileBlocWrite(ReadWrite& stream) : m_Stream(stream) {}
    ~FileBlocWrite();  // completes the block, also during an exception
    FileBlocWrite(const FileBlocWrite&) = delete;
    FileBlocWrite& operator=(const FileBlocWrite&) = delete;

    void WriteBloc(std::int16_t type);  // completes the present block and opens another
    int Complete();                     // 0 when the length was stored, or no block is open

private:
    ReadWrite& m_Stream;
    std::int64_t m_Start = -1;  // of the content; -1: no block is open
};

// Reads the header of a block; its content follows in the stream. The destructor does not move the stream.
class FileBlocRead {
public:
    explicit FileBlocRead(ReadWrite& stream);
    FileBlocRead(ReadWrite& stream, std::int16_t& type, bool = false) : FileBlocRead(stream) { type = m_Type; }

    std::int16_t GetType() const { return m_Type; }  // FileBlocWrite::EndMarker when there is no sound header
    void JumpOver();  // to the end of the block, from anywhere; throws E_PosFile when the stream cannot

private:
    ReadWrite& m_Stream;
    std::int16_t m_Type = FileBlocWrite::EndMarker;
    std::int64_t m_End = -1;
};

}  // namespace kyl::IO
