// The extra data of all vertices or all triangles of a mesh as a section of a file of your own:
//
//     if (SaveExtraData_Tpl(mesh.Vertices, stream, progress, nullptr) == 0) ...
//     LoadExtraData_Tpl(copy.Vertices, stream, progress);  // a mesh with as many vertices
//
// The native file of a mesh holds two of them. Classes that aren't stored (IMeshExtraDataPolicy::IsSerializable) are
// left out, and a reader passes over classes that it doesn't know.
#pragma once

#include "kyl/Fwd.h"
#include "kyl/platform/table/TableIndex.h"

namespace kyl::Data::Surface {

// 0, or 1 when a class has no label. Short writes throw E_PrematureEOF, and streams without positions E_PosFile.
template <class Element>
int SaveExtraData_Tpl(const Collection::TableIndexOf<Element>& elements, IO::ReadWrite& stream, Thermometer* progress,
                      char* ignored);

// Throws E_PrematureEOF when the section is damaged. Some elements may have their data then.
template <class Element>
void LoadExtraData_Tpl(const Collection::TableIndexOf<Element>& elements, IO::ReadWrite& stream, Thermometer* progress);

}  // namespace kyl::Data::Surface
