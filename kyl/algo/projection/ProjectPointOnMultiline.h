#include "kyl/data/line/ProjectPointOnMultiline.h"  // has moved there
