/*
 * Turns the pairing of old and new table fields into a question for the user interface, and the
 * answer back into a mapping. Fields travel as positions in two lists, so the automatic pairs
 * become indexes first and the answer becomes fields again last.
 */
#include "data/DBDialogs.h"

#include "data/DBDatabaseDefinition.h"
#include "data/DBErrors.h"
#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"

// Keeps order and count, since a name's position is the index used in the pairs.
static std::vector<std::u16string> getDisplayNames(std::span<const DBDatabaseField> fields)
{
    std::vector<std::u16string> names;
    for (const DBDatabaseField& field : fields)
        names.push_back(chooseDisplayName(field.getName(), field.getEngineField().getDescription()).string());
    return names;
}

KTResult<DBFieldMapping> askUserForMapping(const DBDatabaseTable& oldTable, const DBDatabaseTable& newTable,
    std::span<const DBDatabaseField> fields, const DBFieldMapping& automatic)
{
    const std::vector<DBDatabaseField> candidates = newTable.getAllFields();
    auto fits = [&](std::size_t field, std::size_t candidate, bool matchType) {
        return areTypesCompatible(matchType ? DBTypeMatch::strict : DBTypeMatch::loose, fields[field].getValueType(),
            candidates[candidate].getValueType());
    };
    plat::FieldMapping question {.reportTable = oldTable.getDisplayName().string(),
        .connection = newTable.getConnectionInfo().getLocation().string(),
        .databaseTable = newTable.getLocation().string(),
        .reportFields = getDisplayNames(fields),
        .databaseFields = getDisplayNames(candidates),
        .fits = fits};
    // A pair of fields[2] and candidates[0] becomes {2, 0}. Both have to be in these lists, or
    // find() would yield the list's size as the index.
    for (const auto& [field, partner] : automatic.mapped) {
        question.pairs.emplace_back(std::ranges::find(fields, field) - fields.begin(),
            std::ranges::find(candidates, partner) - candidates.begin());
    }
    // Copied before the call, because mapFields() changes question.pairs in place.
    const auto automaticPairs = question.pairs;
    if (!plat::userInterface().mapFields(0, question))
        return KTRStoreError(codes::userCancelled);

    // The answer may come from a host, so each pair is checked.
    DBFieldMapping mapping;
    for (std::size_t field = 0; field < fields.size(); ++field) {
        // The range test precedes fits(), which indexes candidates. Loose compatibility is enough,
        // and an automatic pair stands even without it. If a field was paired twice, the first
        // acceptable pair wins.
        const auto pair = std::ranges::find_if(question.pairs, [&](const auto& other) {
            return other.first == field && other.second < candidates.size()
                && (fits(field, other.second, false) || std::ranges::count(automaticPairs, other) != 0);
        });
        if (pair != question.pairs.end())
            mapping.mapped.emplace_back(fields[field], candidates[pair->second]);
        else
            mapping.dropped.push_back(fields[field]);
    }
    return mapping;
}
