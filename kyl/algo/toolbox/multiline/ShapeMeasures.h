#include "kyl/data/line/ShapeMeasures.h"  // has moved there
