#include "kyl/data/surface/insertion/CloseContourOnMesh.h"  // has moved there
