#include "kyl/data/line/ProjectPointOnClosestMultiline.h"  // has moved there
