#include "kyl/data/surface/repair/RemoveDuplicatedVertex.h"  // has moved there
