/*
 * Derives an object's default name from the field's display name, by keeping letters and, after
 * the first one, digits.
 */
#include "reportdef/reportobj/RDObjectNames.h"

#include "ktlib/base/KTText.h"
#include "platform/files/Settings.h"
#include "reportdef/fieldmgr/RDFieldDefinition.h"

KTString makeNameFromField(const RDFieldDefinition* field)
{
    // Read once per process.
    static const bool isAlwaysField = [] {
        auto text = plat::readSetting(plat::SettingsRoot::machine, u"Objects", u"Use80BaseNamingConvention");
        return text && StrToInt(*text) != 0;
    }();
    KTString name;
    if (field && !isAlwaysField) {
        const KTString displayName = field->getDisplayName();
        // "2nd Address" gives "ndAddress": the leading digit and the space are dropped.
        for (const char16_t unit : displayName.view()) {
            if (name.isEmpty() ? KTIsAlpha(unit) : KTIsAlphaDigit(unit))
                name += unit;
        }
    }
    return name.isEmpty() ? KTString(u"Field") : name;
}
