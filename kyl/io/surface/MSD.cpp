// An empty mesh block, which tells what the file holds, and then the mesh's stream.
#include "kyl/io/surface/MSD.h"

#include "kyl/data/GCompFactory.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/platform/Exception.h"
#include "kyl/platform/File.h"
#include "kyl/platform/Stream.h"

namespace kyl::IO::Surface {

// Stops at the first step that fails and gives an empty mesh with the reason. Failure comes from
// the catch alone, so it stands for an exception in one of the steps, such as in
// GPolyhedron::Load.
Container::Result<Mesh, MSD::ExitCodeLoad> MSD::Load(const LoadInput& iParam) try {
    FileContainer file(iParam.FilePath, EFileOpenMode::BinaryRead);
    ReadWrite stream;
    if (!stream.InitReadFrom(file)) return {{}, ExitCodeLoad::ImpossibleToOpenFile};
    // The block is read only for its type, which also moves the stream on to where the mesh
    // begins.
    if (FileBlocRead(stream).GetType() != Data::StoredType::Polyhedron) return {{}, ExitCodeLoad::NoMesh};
    return {Mesh(GPolyhedron::Load(stream, iParam.ProgressBar)), ExitCodeLoad::Success};
} catch (...) {
    HandleException();
    return {{}, ExitCodeLoad::Failure};
}

MSD::ExitCodeSave MSD::Save(const SaveInput& iParam) try {
    // Declared before the file, so that an early return destroys the file first. A return before
    // Finish leaves an older file alone.
    Replacement replacement(iParam.FilePath);
    FileContainer file(replacement.Written(), EFileOpenMode::BinaryWrite);
    ReadWrite stream;
    if (!stream.InitWriteTo(file)) return ExitCodeSave::ImpossibleToOpenFile;
    if (FileBlocWrite(stream, Data::StoredType::Polyhedron).Complete() != 0) return ExitCodeSave::Failure;
    // The cases are numbers of SaveInExternalFile, not of ExitCodeSave: its 2 becomes Ended, which
    // is 1 there.
    switch (iParam.Mesh.Convert().SaveInExternalFile(stream, nullptr, nullptr)) {
        case 0:
            // Close comes first, as bytes still held back may fail only there. Finish is then
            // skipped, and the older file stays.
            return file.Close() && replacement.Finish() ? ExitCodeSave::Success : ExitCodeSave::Failure;
        case 2:
            return ExitCodeSave::Ended;
        default:
            return ExitCodeSave::Failure;
    }
} catch (...) {
    HandleException();
    return ExitCodeSave::Failure;
}

}  // namespace kyl::IO::Surface

short kyl::Data::Surface::PolySaveLoadFileTest(bool, const wchar_t* input, const wchar_t* output, unsigned& vertexCount,
                                               unsigned& triangleCount) {
    IO::FileContainer file(General::KylString(input), IO::EFileOpenMode::BinaryRead);
    IO::ReadWrite stream;
    if (!stream.InitReadFrom(file) || IO::FileBlocRead(stream).GetType() != StoredType::Polyhedron) return 1;
    GPolyhedron mesh;
    if (mesh.BinRead(stream, nullptr, nullptr) != 0) return 1;
    // Set before the copy is tried, so the counts hold even when the copy fails and 1 is returned.
    vertexCount = mesh.Vertices.size();
    triangleCount = mesh.Triangles.size();
    if (!output) return 0;

    IO::Replacement replacement{General::KylString(output)};
    IO::FileContainer copy(replacement.Written(), IO::EFileOpenMode::BinaryWrite);
    IO::ReadWrite written;
    if (!written.InitWriteTo(copy) || mesh.BinSave(written, nullptr, nullptr) != 0) return 1;
    return copy.Close() && replacement.Finish() ? 0 : 1;
}
