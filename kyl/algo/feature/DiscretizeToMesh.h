#include "kyl/data/feature/DiscretizeToMesh.h"  // has moved there
