#include "kyl/data/surface/volume/Tetrahedrisation.h"  // has moved there
