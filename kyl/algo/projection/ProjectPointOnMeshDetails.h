#include "kyl/data/surface/query/ProjectPointOnMeshDetails.h"  // has moved there
