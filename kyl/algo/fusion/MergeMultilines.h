#include "kyl/data/line/MergeMultilines.h"  // has moved there
