/*
 * Builds bitmap files and JPEG files in memory, for tests that need complete files rather than
 * bare pixels. A plain bitmap is packed first and then gets the same file header as a packed one,
 * while a JPEG comes from libjpeg. Camera data can be added to a finished JPEG, since it is a
 * block of its own.
 */
#pragma once

#include "platform/pictures/PackedBitmap.h"

#include <cmath>
#include <cstdio>
#include <cstring>

#include <jpeglib.h>

// Files as other programs write them.

inline std::vector<std::byte> saveAsBitmapFile(const plat::PackedBitmap& bitmap)
{
    const std::vector<std::byte> content = bitmap.toBytes();
    std::vector<std::byte> file(14); // "BM", the length, nothing, the place of the pixels
    file.insert(file.end(), content.begin(), content.end());
    const auto length = static_cast<std::uint32_t>(file.size());
    // Counted back from the end, so it relies on toBytes putting the bits last.
    const auto pixels = static_cast<std::uint32_t>(file.size() - bitmap.bits.size());
    std::memcpy(file.data(), "BM", 2);
    std::memcpy(file.data() + 2, &length, sizeof length);
    std::memcpy(file.data() + 10, &pixels, sizeof pixels);
    return file;
}

inline std::vector<std::byte> saveAsBitmapFile(const plat::Bitmap& bitmap)
{
    return saveAsBitmapFile(plat::PackedBitmap::fromBitmap(bitmap));
}

// Adds the data of a camera, which was held in one of eight ways. Without dots per inch it doesn't say them.
inline std::vector<std::byte> addCameraData(std::vector<std::byte> jpeg, int orientation, int dpi = 0)
{
    const char low = static_cast<char>(dpi);
    const char high = static_cast<char>(dpi >> 8);
    // The length of 66 leaves out the two bytes of the mark, which makes 68 in all. Places count
    // from the first M: 8 for the header, 2 for the number of entries, 3 entries of 12 bytes and 4
    // zeros put the fraction at 50.
    const char exif[] = {'\xFF', '\xE1', 0, 66, 'E', 'x', 'i', 'f', 0, 0, 'M', 'M', 0, '*', 0, 0, 0, 8, 0, 3, // entries
        1, 0x12, 0, 3, 0, 0, 0, 1, 0, static_cast<char>(orientation), 0, 0, //
        1, 0x1A, 0, 5, 0, 0, 0, 1, 0, 0, 0, 50, 1, 0x1B, 0, 5, 0, 0, 0, 1, 0, 0, 0, 50, // both point to the fraction
        0, 0, 0, 0, 0, 0, high, low, 0, 0, 0, 1};
    static_assert(sizeof exif == 68);
    const auto bytes = std::as_bytes(std::span(exif));
    // The two bytes that mark the start of a JPEG must stay in front.
    jpeg.insert(jpeg.begin() + 2, bytes.begin(), bytes.end());
    return jpeg;
}

inline std::vector<std::byte> saveAsJpeg(const plat::Bitmap& bitmap)
{
    jpeg_error_mgr errors; // ends the program
    jpeg_compress_struct writer {};
    writer.err = jpeg_std_error(&errors);
    jpeg_create_compress(&writer);
    unsigned char* bytes = nullptr;
    unsigned long size = 0;
    // Given a null buffer, libjpeg allocates one itself. The pointer and the size are valid only
    // after jpeg_finish_compress, and the buffer is then ours to free.
    jpeg_mem_dest(&writer, &bytes, &size);
    writer.image_width = static_cast<JDIMENSION>(bitmap.width);
    writer.image_height = static_cast<JDIMENSION>(bitmap.height);
    writer.input_components = 4;
    writer.in_color_space = JCS_EXT_BGRX;
    // Needs the colour space to be set before it, and resets quality and density, so those come
    // after it.
    jpeg_set_defaults(&writer);
    jpeg_set_quality(&writer, 90, TRUE);
    writer.density_unit = bitmap.horizontalDpi > 0 ? 1 : 0;
    writer.X_density = static_cast<UINT16>(std::lround(bitmap.horizontalDpi));
    writer.Y_density = static_cast<UINT16>(std::lround(bitmap.verticalDpi));
    jpeg_start_compress(&writer, TRUE);
    while (writer.next_scanline < writer.image_height) {
        auto row = bitmap.row(static_cast<std::int32_t>(writer.next_scanline));
        auto* source = reinterpret_cast<JSAMPROW>(const_cast<std::uint32_t*>(row.data()));
        jpeg_write_scanlines(&writer, &source, 1);
    }
    jpeg_finish_compress(&writer);
    jpeg_destroy_compress(&writer);
    std::vector<std::byte> file(size);
    std::memcpy(file.data(), bytes, size);
    std::free(bytes);
    return file;
}
