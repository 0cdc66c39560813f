#include "kyl/data/surface/volume/PolyVolumeTriangleInserter.h"  // has moved there
