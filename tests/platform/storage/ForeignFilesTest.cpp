/*
 * Exchanges compound files with libgsf in both directions, so that an error made alike in the
 * project's own reading and writing can't hide. One side writes the sample content to the
 * fixture's path, the other reads it back into a map of paths to bytes, and the maps must be
 * equal. The last test does the same with the summary information, which goes from libgsf to
 * PropertySet and back.
 */
#include "platform/files/ScratchFolder.h"
#include "platform/storage/PropertySet.h"
#include "platform/storage/SampleStorage.h"

#include <gsf/gsf.h>

// Files that another implementation of the format writes and reads.

using namespace plat;

// Takes over the reference that a libgsf constructor returns and gives it back at the end of the
// scope. Locals are destroyed in reverse order, so children go before the objects they were made
// from.
template <typename T>
static std::unique_ptr<T, void (*)(void*)> owned(T* object)
{
    return {object, g_object_unref};
}

// The content lies on the limits of the format. 8,000,000 bytes take 15,625 sectors of 512, whose
// table needs 123 sectors, while the header has room for 109. Streams of 4096 bytes go into
// ordinary sectors and those of 4095 into small ones. The folder is declared before the path,
// which is built from it.
class ForeignFilesTest : public testing::Test {
protected:
    // libgsf must be initialized once before its types are used.
    static void SetUpTestSuite() { gsf_init(); }

    void writeForeign(const SampleContent& content)
    {
        auto output = owned(gsf_output_stdio_new(toUtf8(path).c_str(), nullptr));
        auto root = owned(gsf_outfile_msole_new(output.get()));
        auto child = owned(gsf_outfile_new_child(GSF_OUTFILE(root.get()), "Child", TRUE));
        for (const auto& [name, bytes] : content) {
            // The prefix has 6 characters; "Child/Edge" goes into the child folder as "Edge". Only
            // this one folder is known here, so other names with a slash would not be split.
            bool isInner = name.starts_with("Child/");
            auto* folder = GSF_OUTFILE(isInner ? child.get() : GSF_OUTPUT(root.get()));
            auto stream = owned(gsf_outfile_new_child(folder, name.c_str() + (isInner ? 6 : 0), FALSE));
            gsf_output_write(stream.get(), bytes.size(), reinterpret_cast<const guint8*>(bytes.data()));
            gsf_output_close(stream.get());
        }
        // Streams are closed first, then their folder, then the root, whose closing writes out the
        // tables and the directory.
        gsf_output_close(child.get());
        gsf_output_close(GSF_OUTPUT(root.get()));
    }

    // Walks down the folders and joins names with slashes, which gives the same keys as the sample
    // content has.
    static void readForeign(GsfInfile* folder, const std::string& prefix, SampleContent& content)
    {
        for (int i = 0; i < gsf_infile_num_children(folder); ++i) {
            auto child = owned(gsf_infile_child_by_index(folder, i));
            std::string name = prefix + gsf_infile_name_by_index(folder, i);
            // In a compound file streams are infiles too, so the type alone doesn't tell them from
            // folders. The count does: it is -1 for a stream and 0 for an empty folder.
            if (GSF_IS_INFILE(child.get()) && gsf_infile_num_children(GSF_INFILE(child.get())) >= 0) {
                readForeign(GSF_INFILE(child.get()), name + '/', content);
                continue;
            }
            std::string bytes(static_cast<std::size_t>(gsf_input_size(child.get())), '\0');
            // An empty stream has nothing to read but still gets its entry, or "Empty" would be
            // missing from the comparison.
            if (!bytes.empty())
                gsf_input_read(child.get(), bytes.size(), reinterpret_cast<guint8*>(bytes.data()));
            content[name] = bytes;
        }
    }

    SampleContent readForeign()
    {
        auto input = owned(gsf_input_stdio_new(toUtf8(path).c_str(), nullptr));
        auto root = owned(gsf_infile_msole_new(input.get(), nullptr));
        SampleContent content;
        readForeign(GSF_INFILE(root.get()), "", content);
        return content;
    }

    ScratchFolder folder;
    std::u16string path = folder / u"foreign.rpt";
    // Enough bytes that the sector table no longer fits into the header.
    SampleContent content {{"Contents", sampleBytes(8'000'000)}, {"Empty", ""}, {"Short", sampleBytes(100)},
        {"Child/Edge", sampleBytes(4096)}, {"Child/Below", sampleBytes(4095)}};
};

TEST_F(ForeignFilesTest, areRead)
{
    writeForeign(content);
    // Compared inside EXPECT_TRUE, so that a failure doesn't print eight million bytes.
    EXPECT_TRUE(readSample(path) == content);
}

TEST_F(ForeignFilesTest, areWritten)
{
    writeSample(path, content);
    EXPECT_TRUE(readForeign() == content);
}

TEST_F(ForeignFilesTest, summaryInformationIsShared)
{
    constexpr std::uint32_t title = 2;
    constexpr std::uint32_t author = 4;
    constexpr std::uint32_t created = 12;
    constexpr std::uint32_t thumbnail = 17;
    {
        auto output = owned(gsf_output_stdio_new(toUtf8(path).c_str(), nullptr));
        auto root = owned(gsf_outfile_msole_new(output.get()));
        // The name begins with the character of code 5, which the format uses for property sets.
        auto stream = owned(gsf_outfile_new_child(GSF_OUTFILE(root.get()), "\05SummaryInformation", FALSE));
        auto data = owned(gsf_doc_meta_data_new());
        // The insertion takes ownership of both key and value, hence the allocated value and the
        // copied key; neither may be freed here.
        auto* value = g_new0(GValue, 1);
        g_value_init(value, G_TYPE_STRING);
        g_value_set_string(value, "Müller");
        gsf_doc_meta_data_insert(data.get(), g_strdup(GSF_META_NAME_CREATOR), value);
        ASSERT_TRUE(gsf_doc_meta_data_write_to_msole(data.get(), stream.get(), FALSE));
        gsf_output_close(stream.get());
        gsf_output_close(GSF_OUTPUT(root.get()));
    }
    PropertySet set;
    Ref<IStorage> storage;
    ASSERT_EQ(openStorage(path, 0x10042, storage), S_OK);
    ASSERT_EQ(set.load(*storage, PropertySet::summaryInformation), S_OK);
    EXPECT_EQ(set.getText(author), u"Müller");
    // A property that the set doesn't hold reads as empty text.
    EXPECT_EQ(set.getText(title), u"");

    // A leap day with 5 milliseconds, so a date that is shifted or rounded to seconds would show.
    FileTime time = std::chrono::sys_days(std::chrono::year(2020) / 2 / 29) + std::chrono::milliseconds(5);
    std::vector<std::byte> block(24);
    block[0] = std::byte {20};
    set.setText(title, u"Größe 大");
    set.setTime(created, time);
    set.setBlock(thumbnail, block);
    // The author isn't set again: what was loaded has to be stored along with the new values.
    ASSERT_EQ(set.store(*storage, PropertySet::summaryInformation), S_OK);
    // libgsf opens the file by its path below while this storage is still open, so the changes
    // must have reached the file by then.
    ASSERT_EQ(storage->commit(Commit::always), S_OK);

    PropertySet again;
    ASSERT_EQ(again.load(*storage, PropertySet::summaryInformation), S_OK);
    EXPECT_EQ(again.getText(author), u"Müller");
    EXPECT_EQ(again.getTime(created), time);
    EXPECT_TRUE(std::ranges::equal(again.getBlock(thumbnail), block));

    auto input = owned(gsf_input_stdio_new(toUtf8(path).c_str(), nullptr));
    auto root = owned(gsf_infile_msole_new(input.get(), nullptr));
    auto stream = owned(gsf_infile_child_by_name(GSF_INFILE(root.get()), "\05SummaryInformation"));
    auto data = owned(gsf_doc_meta_data_new());
    // The call returns an error object, or null if it succeeded.
    ASSERT_EQ(gsf_doc_meta_data_read_from_msole(data.get(), stream.get()), nullptr);
    const GsfDocProp* property = gsf_doc_meta_data_lookup(data.get(), GSF_META_NAME_TITLE);
    ASSERT_NE(property, nullptr);
    EXPECT_STREQ(g_value_get_string(gsf_doc_prop_get_val(property)), "Größe 大");
}
