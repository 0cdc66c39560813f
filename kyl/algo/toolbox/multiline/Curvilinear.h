#include "kyl/data/line/Curvilinear.h"  // has moved there
