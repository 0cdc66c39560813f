// Tetrahedra and triangles as meshes of loose triangles, for debugging.
#pragma once

#include <string>
#include <vector>

#include "kyl/Fwd.h"

namespace kyl::Data::Primitive {
class GTetrah;
}  // namespace kyl::Data::Primitive

namespace kyl::Algo::Reconstruction {

void SaveToFile(const std::vector<Data::Primitive::GTetrah*>& tetras, const std::string& name);  // while dumps are on
void SaveToFile(const std::vector<Data::Primitive::GTetrah*>& tetras, const IO::FilePath& path);
void SaveToFile(const std::vector<Data::Primitive::Triangle*>& triangles, const IO::FilePath& name);  // as a dump

}  // namespace kyl::Algo::Reconstruction
