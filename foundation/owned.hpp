#pragma once

#include <memory>

namespace vezuz_izev {

template <auto release>
struct ReleasedBy {
  void operator()(auto* object) const { release(object); }
};

// An object of a C library, with the function that releases it: `Owned<X509, X509_free>`.
template <class T, auto release>
using Owned = std::unique_ptr<T, ReleasedBy<release>>;

}  // namespace vezuz_izev
