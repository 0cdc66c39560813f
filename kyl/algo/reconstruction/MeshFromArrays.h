#include "kyl/data/surface/MeshFromArrays.h"  // has moved there
