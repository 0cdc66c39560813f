// Opens a file around the writer or the reader of a table. These take the stream and the table, and return 0 on
// success.
//
//     return SaveLoadTblHelper::SaveToFile(path, stripes, WriteList);
#pragma once

#include "kyl/platform/File.h"
#include "kyl/platform/Stream.h"

namespace kyl::IO::SaveLoadTblHelper {

// 0, or 1 when the file can't be written whole: an older one stays then.
template <class Table, class Writer>
int SaveToFile(const FilePath& path, const Table& table, const Writer& write) {
    Replacement replacement(path);
    FileContainer file(replacement.Written(), EFileOpenMode::BinaryWrite);
    ReadWrite stream;
    if (!stream.InitWriteTo(file)) return 1;
    const bool isWritten = write(stream, table) == 0;
    return file.Close() && isWritten && replacement.Finish() ? 0 : 1;
}

// What the reader returns, or 1 when the file can't be opened.
template <class Table, class Reader>
int LoadFromFile(const FilePath& path, Table& table, const Reader& read) {
    FileContainer file(path, EFileOpenMode::BinaryRead);
    ReadWrite stream;
    return stream.InitReadFrom(file) ? read(stream, table) : 1;
}

}  // namespace kyl::IO::SaveLoadTblHelper
