#include "kyl/data/line/ProjectMultilineOnPlane.h"  // has moved there
