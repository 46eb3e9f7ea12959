// encode-scans DATABASE TABLE FILE    writes the table's one-bit bitmaps into a file, as PNG
//
// This is the floor for showing scans in documents: SQLite and libpng, and nothing else.

#include <cstdint>
#include <cstdio>
#include <cstring>
#include <string>

#include <png.h>
#include <sqlite3.h>

// Reads the header of a BMP file: the offset of the pixels at 10, the width at 18 and the height
// at 22. The palette is not read, so a set bit becomes white.
static bool encode(const std::uint8_t* bitmap, std::FILE* out)
{
    auto number = [bitmap](std::size_t at) {
        std::uint32_t value = 0;
        // The numbers are not aligned to four bytes, so they are copied rather than read through a
        // pointer.
        std::memcpy(&value, bitmap + at, sizeof value);
        return value;
    };
    const std::uint32_t rows = number(10);
    const std::uint32_t width = number(18);
    const std::uint32_t height = number(22);
    png_structp png = png_create_write_struct(PNG_LIBPNG_VER_STRING, nullptr, nullptr, nullptr);
    png_infop info = png_create_info_struct(png);
    // Without an error handler of its own, libpng jumps back to this place when a later call
    // fails.
    if (setjmp(png_jmpbuf(png))) {
        png_destroy_write_struct(&png, &info);
        return false;
    }
    png_init_io(png, out);
    png_set_IHDR(png, info, width, height, 1, PNG_COLOR_TYPE_GRAY, PNG_INTERLACE_NONE, PNG_COMPRESSION_TYPE_DEFAULT,
        PNG_FILTER_TYPE_DEFAULT);
    png_write_info(png, info);
    // BMP rows are padded to 32 bits. A width of 33 gives (33 + 31) / 32 = 2 words, or 8 bytes.
    for (std::uint32_t y = height; y-- > 0;) // the bottom row comes first
        png_write_row(png, bitmap + rows + std::size_t {y} * ((width + 31) / 32 * 4));
    png_write_end(png, info);
    png_destroy_write_struct(&png, &info);
    return true;
}

int main(int argumentCount, char** arguments)
{
    if (argumentCount != 4)
        return 1;
    sqlite3* database = nullptr;
    sqlite3_stmt* query = nullptr;
    sqlite3_open_v2(arguments[1], &database, SQLITE_OPEN_READONLY, nullptr);
    sqlite3_prepare_v2(database, (std::string("SELECT picture FROM ") + arguments[2]).c_str(), -1, &query, nullptr);
    std::FILE* out = std::fopen(arguments[3], "wb");
    // This value remains if the query or the file could not be opened, so the program then fails
    // without reaching fclose.
    int status = SQLITE_ERROR;
    while (query && out && (status = sqlite3_step(query)) == SQLITE_ROW) {
        if (!encode(static_cast<const std::uint8_t*>(sqlite3_column_blob(query, 0)), out))
            return 1;
    }
    sqlite3_finalize(query);
    sqlite3_close(database);
    return status == SQLITE_DONE && std::fclose(out) == 0 ? 0 : 1;
}
