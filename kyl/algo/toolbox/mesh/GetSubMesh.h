#include "kyl/data/surface/GetSubMesh.h"  // has moved there
