#include "office/document_tools.h"

#include <gtest/gtest.h>
