#pragma once

#include "platform/com/Bstr.h"
#include "platform/com/Unknown.h"

struct IArea;
struct IFieldDefinition;
struct IFieldObject;
struct IFormulaFieldDefinition;
struct IParameterFieldDefinition;
struct IReport;
struct IReportObject;
struct ISection;
struct ISQLExpressionFieldDefinition;
struct ITextObject;

// A host that wants to follow the changes of a report connects a sink to this connection point of the Report object.
struct IReportChangeSink : plat::IUnknown {
    static constexpr plat::Guid iid {"{AF376801-6120-4E28-96DD-63FD2DC27B7A}"};

    // `data` is null, or implements the interface below that belongs to the code. A result other than S_OK keeps the
    // sinks that connected later from being called.
    //
    // The change isn't finished yet. A sink may read the report and set plain properties, but a member that adds,
    // deletes, restructures, saves or runs something gives E_ACCESSDENIED.
    //
    // The data may be kept. After the call its values can still be read, but asking for an object gives E_POINTER.
    // getUndoing always gives false.
    virtual plat::HResult onChange(std::int32_t code, plat::IUnknown* data) = 0;

protected:
    ~IReportChangeSink() = default;
};

// Code 1000.
struct ISectionHeightChange : plat::IUnknown {
    static constexpr plat::Guid iid {"{AF376834-6120-4E28-96DD-63FD2DC27B7A}"};
    virtual plat::HResult getSection(plat::Ref<ISection>& out) = 0;
    virtual plat::HResult getOldHeight(std::int32_t& out) = 0;
    virtual plat::HResult getUndoing(bool& out) = 0;

protected:
    ~ISectionHeightChange() = default;
};

// Code 1001, also after a move to another section, which sets the flag. The bounds are the new ones.
struct IObjectInsertChange : plat::IUnknown {
    static constexpr plat::Guid iid {"{AF376836-6120-4E28-96DD-63FD2DC27B7A}"};
    virtual plat::HResult getSection(plat::Ref<ISection>& out) = 0;
    virtual plat::HResult getObject(plat::Ref<IReportObject>& out) = 0;
    virtual plat::HResult getBounds(
        std::int32_t& left, std::int32_t& top, std::int32_t& right, std::int32_t& bottom) = 0;
    virtual plat::HResult getFlag(bool& out) = 0;

protected:
    ~IObjectInsertChange() = default;
};

// Code 1002.
struct IObjectDeleteChange : plat::IUnknown {
    static constexpr plat::Guid iid {"{AF37683B-6120-4E28-96DD-63FD2DC27B7A}"};
    virtual plat::HResult getObject(plat::Ref<IReportObject>& out) = 0;

protected:
    ~IObjectDeleteChange() = default;
};

// Code 1003. The section and the bounds are the old ones. The flag is clear when an object took the size of its
// picture.
struct IObjectBoundsChange : plat::IUnknown {
    static constexpr plat::Guid iid {"{AF376835-6120-4E28-96DD-63FD2DC27B7A}"};
    virtual plat::HResult getObject(plat::Ref<IReportObject>& out) = 0;
    virtual plat::HResult getSection(plat::Ref<ISection>& out) = 0;
    virtual plat::HResult getBounds(
        std::int32_t& left, std::int32_t& top, std::int32_t& right, std::int32_t& bottom) = 0;
    virtual plat::HResult getWasSizeVariable(bool& out) = 0;
    virtual plat::HResult getFlag(bool& out) = 0;
    virtual plat::HResult getUndoing(bool& out) = 0;

protected:
    ~IObjectBoundsChange() = default;
};

// Code 1004.
struct IObjectPropertyChange : plat::IUnknown {
    static constexpr plat::Guid iid {"{AF376841-6120-4E28-96DD-63FD2DC27B7A}"};
    virtual plat::HResult getObject(plat::Ref<IReportObject>& out) = 0;

protected:
    ~IObjectPropertyChange() = default;
};

// Code 1012.
struct IFormulaTextChange : plat::IUnknown {
    static constexpr plat::Guid iid {"{AF37683F-6120-4E28-96DD-63FD2DC27B7A}"};
    virtual plat::HResult getOldText(plat::Bstr& out) = 0;
    virtual plat::HResult getFormula(plat::Ref<IFormulaFieldDefinition>& out) = 0;

protected:
    ~IFormulaTextChange() = default;
};

// Code 1014.
struct IParameterTextsChange : plat::IUnknown {
    static constexpr plat::Guid iid {"{AF376846-6120-4E28-96DD-63FD2DC27B7A}"};
    virtual plat::HResult getParameter(plat::Ref<IParameterFieldDefinition>& out) = 0;
    virtual plat::HResult getOldText(plat::Bstr& out) = 0;
    virtual plat::HResult getSecondOldText(plat::Bstr& out) = 0;

protected:
    ~IParameterTextsChange() = default;
};

// Code 1017.
struct IParameterRenameChange : plat::IUnknown {
    static constexpr plat::Guid iid {"{AF376845-6120-4E28-96DD-63FD2DC27B7A}"};
    virtual plat::HResult getParameter(plat::Ref<IParameterFieldDefinition>& out) = 0;
    virtual plat::HResult getOldText(plat::Bstr& out) = 0;

protected:
    ~IParameterRenameChange() = default;
};

// Code 1018.
struct IFieldFormatChange : plat::IUnknown {
    static constexpr plat::Guid iid {"{AF37683C-6120-4E28-96DD-63FD2DC27B7A}"};
    virtual plat::HResult getFieldObject(plat::Ref<IFieldObject>& out) = 0;

protected:
    ~IFieldFormatChange() = default;
};

// Code 1020 and 1004.
struct IObjectChange : plat::IUnknown {
    static constexpr plat::Guid iid {"{AF376838-6120-4E28-96DD-63FD2DC27B7A}"};
    virtual plat::HResult getObject(plat::Ref<IReportObject>& out) = 0;

protected:
    ~IObjectChange() = default;
};

// Code 1021. The flag is set when the format changed and the object can grow.
struct IObjectAttributeChange : plat::IUnknown {
    static constexpr plat::Guid iid {"{AF376839-6120-4E28-96DD-63FD2DC27B7A}"};
    virtual plat::HResult getObject(plat::Ref<IReportObject>& out) = 0;
    virtual plat::HResult getFlag(bool& out) = 0;

protected:
    ~IObjectAttributeChange() = default;
};

// Code 1025.
struct ITextObjectChange : plat::IUnknown {
    static constexpr plat::Guid iid {"{AF37683A-6120-4E28-96DD-63FD2DC27B7A}"};
    virtual plat::HResult getTextObject(plat::Ref<ITextObject>& out) = 0;

protected:
    ~ITextObjectChange() = default;
};

// Code 1025 too.
struct ITextChange : plat::IUnknown {
    static constexpr plat::Guid iid {"{AF376842-6120-4E28-96DD-63FD2DC27B7A}"};
    virtual plat::HResult getTextObject(plat::Ref<ITextObject>& out) = 0;

protected:
    ~ITextChange() = default;
};

// Code 1028, 1029 and 1049. The flag is clear when an option other than "Suppress" changed.
struct ISectionChange : plat::IUnknown {
    static constexpr plat::Guid iid {"{AF37683D-6120-4E28-96DD-63FD2DC27B7A}"};
    virtual plat::HResult getSection(plat::Ref<ISection>& out) = 0;
    virtual plat::HResult getFlag(bool& out) = 0;

protected:
    ~ISectionChange() = default;
};

// Code 1030. The flag is always set.
struct IAreaPairChange : plat::IUnknown {
    static constexpr plat::Guid iid {"{AF376840-6120-4E28-96DD-63FD2DC27B7A}"};
    virtual plat::HResult getHeaderArea(plat::Ref<IArea>& out) = 0;
    virtual plat::HResult getFooterArea(plat::Ref<IArea>& out) = 0;
    virtual plat::HResult getFlag(bool& out) = 0;

protected:
    ~IAreaPairChange() = default;
};

// Code 1031.
struct IAreaChange : plat::IUnknown {
    static constexpr plat::Guid iid {"{AF37683E-6120-4E28-96DD-63FD2DC27B7A}"};
    virtual plat::HResult getArea(plat::Ref<IArea>& out) = 0;

protected:
    ~IAreaChange() = default;
};

// Code 1038.
struct ISavedDataChange : plat::IUnknown {
    static constexpr plat::Guid iid {"{AF376843-6120-4E28-96DD-63FD2DC27B7A}"};
    virtual plat::HResult getReport(plat::Ref<IReport>& out) = 0;

protected:
    ~ISavedDataChange() = default;
};

// Code 1042.
struct ISubreportChange : plat::IUnknown {
    static constexpr plat::Guid iid {"{AF376847-6120-4E28-96DD-63FD2DC27B7A}"};
    virtual plat::HResult getSubreport(plat::Ref<IReport>& out) = 0;

protected:
    ~ISubreportChange() = default;
};

// Code 1062.
struct ISQLExpressionChange : plat::IUnknown {
    static constexpr plat::Guid iid {"{AF376849-6120-4E28-96DD-63FD2DC27B7A}"};
    virtual plat::HResult getSQLExpression(plat::Ref<ISQLExpressionFieldDefinition>& out) = 0;
    virtual plat::HResult getOldText(plat::Bstr& out) = 0;

protected:
    ~ISQLExpressionChange() = default;
};

// Code 1067.
struct IFieldUseChange : plat::IUnknown {
    static constexpr plat::Guid iid {"{AF376854-6120-4E28-96DD-63FD2DC27B7A}"};
    virtual plat::HResult getField(plat::Ref<IFieldDefinition>& out) = 0;

protected:
    ~IFieldUseChange() = default;
};

// Code 1068.
struct IFieldUnuseChange : plat::IUnknown {
    static constexpr plat::Guid iid {"{AF376855-6120-4E28-96DD-63FD2DC27B7A}"};
    virtual plat::HResult getField(plat::Ref<IFieldDefinition>& out) = 0;

protected:
    ~IFieldUnuseChange() = default;
};

// Code 2000. The object is an area, a section or a report object.
struct INameChange : plat::IUnknown {
    static constexpr plat::Guid iid {"{AF376837-6120-4E28-96DD-63FD2DC27B7A}"};
    virtual plat::HResult getNamedObject(plat::Ref<plat::IUnknown>& out) = 0;
    virtual plat::HResult getOldText(plat::Bstr& out) = 0;

protected:
    ~INameChange() = default;
};
