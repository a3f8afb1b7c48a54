#pragma once

#include <optional>

#include "api/events/dispatcher.h"
#include "security/product.h"

namespace ork2 {

class ProductManagerObject final : public EventDispatcherObject {
  public:
    ProductManagerObject(VTable* vtable, ScriptObject* prototype)
        : EventDispatcherObject(vtable, prototype) {}
    ~ProductManagerObject() override = default;

    std::optional<Product> product;  // none for a name that cannot be one
};

}  // namespace ork2
