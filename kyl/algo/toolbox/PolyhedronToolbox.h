#include "kyl/data/surface/attribute/PolyhedronToolbox.h"  // has moved there
