// The dialog behind a group's "+": which of its entries the navigation shows, and in which order.
#pragma once

#include "shell/MenuItem.h"

bool letUserArrangeGroup (const stMenuItem& group);      // modal; true: the navigation has changed
