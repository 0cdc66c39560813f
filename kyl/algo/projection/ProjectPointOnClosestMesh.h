#include "kyl/data/surface/query/ProjectPointOnClosestMesh.h"  // has moved there
