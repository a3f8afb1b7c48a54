#pragma once

#include <memory>

#include "bitmap/data/bitmap_data.h"
#include "vm1/builtins/native_call.h"

// Objects of the class zindo.display.BitmapData. Each shares a bitmap with whatever else uses it.

std::shared_ptr<BitmapData> ork1BitmapDataOfAtom(Ork1Atom value);  // null: it is no such object
Ork1Atom newBitmapDataObject(Ork1NativeCall& call, std::shared_ptr<BitmapData> bitmap);
