#include "kyl/data/surface/query/ProjectPointOnMesh.h"  // has moved there
