#pragma once

#include "dialogs/ModalDialog.h"

// Lets the user pair report fields with the fields of a changed table. OK writes the pairs into the mapping.
class CMapFieldsDlg final : public ModalDialog {
public:
    enum class Order { asGiven, byText }; // of the unmapped fields

    CMapFieldsDlg(KTScreen&, plat::FieldMapping&, Order);

private:
    using Pair = std::pair<std::size_t, std::size_t>;

    // A tree, with the field that each of its items stands for.
    struct FieldTree {
        KTControl* control = nullptr;
        const std::vector<std::u16string>* names = nullptr;
        std::vector<std::size_t> fields;

        void show(std::vector<std::size_t>, Order);
        std::size_t getSelected() const { return fields.at(control->selection); }
    };

    KTControl& addTrees(FieldTree& report, FieldTree& database); // returns the column for their buttons
    bool isMapped(std::size_t field, std::size_t Pair::*side) const;
    void fillTrees();
    void fillDatabaseFieldTree();
    void followReportField();
    void onMap();
    void onUnmap();
    void update() override;
    void onOk() override;

    plat::FieldMapping& m_mapping;
    const Order m_order;
    std::vector<Pair> m_pairs;
    std::optional<std::size_t> m_typeFilter; // the report field whose possible partners are offered
    FieldTree m_unmappedReport;
    FieldTree m_unmappedDatabase;
    FieldTree m_mappedReport;
    FieldTree m_mappedDatabase;
    KTControl* m_map;
    KTControl* m_unmap;
    KTControl* m_matchType;
};
