#include "kyl/data/surface/edit/TriangleToolbox.h"  // has moved there
