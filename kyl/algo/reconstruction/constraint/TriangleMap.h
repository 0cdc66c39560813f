#include "kyl/data/surface/volume/TriangleMap.h"  // has moved there
