#include "kyl/data/line/ResampleMultiline.h"  // has moved there
