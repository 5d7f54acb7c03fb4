#pragma once

#include "utils/json_reader.h"
#include "utils/json_value.h"
#include "utils/json_writer.h"
