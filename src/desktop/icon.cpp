#include <gdk-pixbuf/gdk-pixbuf.h>

#include "desktop/desktop.hpp"

// The PNG stands in the program's read-only data, between these two names.
asm(R"(
  .section .rodata
  application_icon_begin: .incbin ")" ICON_FILE R"("
  application_icon_end:
  .previous
)");
extern "C" {
extern const std::uint8_t icon_begin[] asm("application_icon_begin");
extern const std::uint8_t icon_end[] asm("application_icon_end");
}

namespace vezuz_izev {
namespace {

template <class Object>
using GObjectPointer = std::unique_ptr<Object, decltype(&g_object_unref)>;

std::unexpected<ServiceError> decoding_failed(GError* error) {
  std::string reason = error ? error->message : "unknown image format";
  g_clear_error(&error);
  return failure("invalid_icon", std::move(reason));
}

}  // namespace

Result<RgbaImage> load_application_icon() {
  GObjectPointer<GdkPixbufLoader> loader(gdk_pixbuf_loader_new(), g_object_unref);
  GError* error = nullptr;
  const bool decoded =
      gdk_pixbuf_loader_write(loader.get(), icon_begin, static_cast<gsize>(icon_end - icon_begin), &error);
  // An unfinished loader complains when it is released, so it is closed after a failure too.
  if (!gdk_pixbuf_loader_close(loader.get(), decoded ? &error : nullptr) || !decoded)
    return decoding_failed(error);
  const GdkPixbuf* decoded_icon = gdk_pixbuf_loader_get_pixbuf(loader.get());
  if (!decoded_icon) return decoding_failed(nullptr);

  GObjectPointer<GdkPixbuf> icon(gdk_pixbuf_add_alpha(decoded_icon, false, 0, 0, 0), g_object_unref);
  RgbaImage image{.width = gdk_pixbuf_get_width(icon.get()), .height = gdk_pixbuf_get_height(icon.get())};
  const auto row_bytes = static_cast<std::size_t>(image.width) * 4;
  for (int row = 0; row < image.height; ++row) {
    const std::uint8_t* pixels =
        gdk_pixbuf_read_pixels(icon.get()) + row * gdk_pixbuf_get_rowstride(icon.get());
    image.pixels.insert(image.pixels.end(), pixels, pixels + row_bytes);
  }
  return image;
}

}  // namespace vezuz_izev
