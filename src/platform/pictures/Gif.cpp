/*
 * Decodes the first frame of an in-memory GIF into a Bitmap through giflib. decodeGif opens the
 * data over a ByteReader, findFrame walks the records up to the first image descriptor, and
 * readFrame unpacks the rows that follow it. That order is fixed, because giflib reads strictly
 * forward and fills file->Image only once the descriptor is reached. Failures end as an empty
 * optional, except a lack of memory, which is thrown.
 */
#include "platform/files/Bytes.h"
#include "platform/pictures/Codecs.h"
#include "platform/pictures/PictureLimits.h"

#include <gif_lib.h>

namespace plat {

namespace {

struct CloseGif {
    void operator()(GifFileType* file) const { DGifCloseFile(file, nullptr); }
};

// giflib calls this whenever it needs input; UserData is the reader given to DGifOpen. At the end
// of the data it returns fewer bytes than asked for, which giflib takes as a read error.
int readBytes(GifFileType* file, GifByteType* target, int count)
{
    auto& reader = *static_cast<ByteReader*>(file->UserData);
    auto wanted = std::min(static_cast<std::size_t>(std::max(count, 0)), reader.getRemaining());
    std::ranges::copy(reader.readBytes(wanted), reinterpret_cast<std::byte*>(target));
    return static_cast<int>(wanted);
}

} // namespace

// Skips to the first frame and returns the index of its transparent colour, or -1.
static bool findFrame(GifFileType* file, int& transparent)
{
    transparent = NO_TRANSPARENT_COLOR;
    for (;;) {
        GifRecordType type = UNDEFINED_RECORD_TYPE;
        if (DGifGetRecordType(file, &type) != GIF_OK || type == TERMINATE_RECORD_TYPE)
            return false;
        if (type == IMAGE_DESC_RECORD_TYPE)
            return DGifGetImageDesc(file) == GIF_OK;

        int code = 0;
        GifByteType* block = nullptr;
        if (DGifGetExtension(file, &code, &block) != GIF_OK)
            return false;
        GraphicsControlBlock control {};
        if (code == GRAPHICS_EXT_FUNC_CODE && block && DGifExtensionToGCB(block[0], block + 1, &control) == GIF_OK)
            transparent = control.TransparentColor;
        // All remaining sub-blocks must be consumed, or the next record type would be read from
        // the middle of this extension. A null block marks the end.
        while (block) {
            if (DGifGetExtensionNext(file, &block) != GIF_OK)
                return false;
        }
    }
}

static bool readFrame(GifFileType* file, int transparent, Bitmap& result)
{
    const GifImageDesc& frame = file->Image;
    const ColorMapObject* colours = frame.ColorMap ? frame.ColorMap : file->SColorMap;
    if (!colours)
        return false;

    std::vector<GifPixelType> line(static_cast<std::size_t>(frame.Width));
    auto readRow = [&](int y) {
        if (DGifGetLine(file, line.data(), frame.Width) != GIF_OK)
            return false;
        // Rows below the picture are still unpacked but not stored. Stopping here would lose rows
        // of an interlaced frame, whose later passes return to the top.
        if (frame.Top + y >= result.height)
            return true;
        const std::span<std::uint32_t> row = result.row(frame.Top + y);
        for (int x = 0; x < frame.Width && frame.Left + x < result.width; ++x) {
            const int index = line[static_cast<std::size_t>(x)];
            // Skipped pixels keep the 0 they got from resize, which decodeGif later looks for.
            if (index == transparent || index >= colours->ColorCount)
                continue;
            const GifColorType& colour = colours->Colors[index];
            row[static_cast<std::size_t>(frame.Left + x)] =
                0xFF000000U | colour.Red << 16 | colour.Green << 8 | colour.Blue;
        }
        return true;
    };

    struct Pass {
        int first;
        int step;
    };
    static constexpr Pass plain[] = {{0, 1}};
    // For a height of 10 the rows arrive as 0, 8, then 4, then 2, 6, then 1, 3, 5, 7, 9.
    static constexpr Pass interlaced[] = {{0, 8}, {4, 8}, {2, 4}, {1, 2}};
    for (const Pass pass : frame.Interlace ? std::span<const Pass>(interlaced) : std::span<const Pass>(plain)) {
        for (int y = pass.first; y < frame.Height; y += pass.step) {
            if (!readRow(y))
                return false;
        }
    }
    return true;
}

// A picture for which there is no memory isn't damaged.
static std::nullopt_t refuse(int error)
{
    if (error == D_GIF_ERR_NOT_ENOUGH_MEM)
        throw std::bad_alloc();
    return std::nullopt;
}

std::optional<Bitmap> decodeGif(std::span<const std::byte> bytes, Decode mode)
{
    ByteReader reader(bytes);
    int error = D_GIF_SUCCEEDED;
    std::unique_ptr<GifFileType, CloseGif> file(DGifOpen(&reader, readBytes, &error));
    if (!file)
        return refuse(error);
    int transparent = 0;
    if (!findFrame(file.get(), transparent))
        return refuse(file->Error);

    // A code of 12 bits represents at most 4096 pixels.
    constexpr std::size_t pixelsPerByte = 4096 * 8 / 12;
    const GifImageDesc& frame = file->Image;
    Bitmap result;
    // Without a screen size the frame's far edge counts: Left 10 and Width 50 give 60.
    result.width = file->SWidth > 0 ? file->SWidth : frame.Left + frame.Width;
    result.height = file->SHeight > 0 ? file->SHeight : frame.Top + frame.Height;
    if (!canHoldPicture(bytes.size(), result.width, result.height, pixelsPerByte)
        || !canHoldPicture(bytes.size(), frame.Width, frame.Height, pixelsPerByte))
        return std::nullopt;
    if (mode == Decode::sizeOnly)
        return result;

    result.pixels.resize(static_cast<std::size_t>(result.width) * static_cast<std::size_t>(result.height));
    if (!readFrame(file.get(), transparent, result))
        return refuse(file->Error);
    // Drawn pixels have an alpha of 0xFF, so a 0 can only be an untouched one.
    result.hasOpacity = std::ranges::find(result.pixels, 0U) != result.pixels.end(); // where nothing was put
    return result;
}

} // namespace plat
