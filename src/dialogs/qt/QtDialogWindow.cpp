/*
 * Shows a KTDialog in Qt by keeping a tree of views parallel to its tree of controls. User input
 * arrives as a Qt signal or event and passes through report() to act(), which runs a member of the
 * dialog and then refreshes the whole tree from the data. The data decides what is shown; widgets
 * hold no state that the dialog depends on. While a refresh runs, act() ignores reports, so
 * signals caused by setting widgets don't come back as user input.
 */
#include "dialogs/qt/QtWindows.h"

#include <QBoxLayout>
#include <QCheckBox>
#include <QComboBox>
#include <QFormLayout>
#include <QGroupBox>
#include <QHeaderView>
#include <QLabel>
#include <QLineEdit>
#include <QPainter>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QRadioButton>
#include <QStyle>
#include <QTreeWidget>

using Kind = KTControl::Kind;
using Event = KTControl::Event;

namespace {

// Draws a small sheet with a shadow, and grey lines where the text would be within the margins.
class PageSample final : public QWidget {
public:
    explicit PageSample(const KTControl::Sample& sample)
        : m_sample(sample)
    {
        setMinimumHeight(fontMetrics().height() * 8);
    }
    void show(const KTControl::Sample& sample)
    {
        m_sample = sample;
        update();
    }

private:
    void paintEvent(QPaintEvent*) override
    {
        constexpr int shadow = 3;
        constexpr int lineDistance = 5;
        // The longer side fills the height that the shadow leaves. At a height of 206, a page of
        // 1000 by 2000 gets the scale 200 / 2000 = 0.1 and is drawn as 100 by 200. The 1 prevents
        // a division by zero for an empty sample.
        const double scale = double(height() - 2 * shadow) / std::max({m_sample.width, m_sample.height, 1});
        QRectF page(0, 0, m_sample.width * scale, m_sample.height * scale);
        page.moveCenter(rect().center());
        QPainter painter(this);
        painter.fillRect(page.translated(shadow, shadow), Qt::gray);
        painter.setBrush(Qt::white);
        painter.drawRect(page);
        // The margins have the unit of the page size and so take the same scale. The extra pixel
        // on either side keeps the lines off the page's outline.
        const QRectF printed = page.adjusted(1, 0, -1, 0)
            - QMarginsF(m_sample.left, m_sample.top, m_sample.right, m_sample.bottom) * scale;
        painter.setPen(Qt::lightGray);
        for (double y = printed.top() + lineDistance; y < printed.bottom(); y += lineDistance)
            painter.drawLine(QPointF(printed.left(), y), QPointF(printed.right(), y));
    }

    KTControl::Sample m_sample;
};

class ComboBox final : public QComboBox {
public:
    std::function<void()> onPopup;

private:
    void showPopup() override
    {
        // Runs before the list opens, so a handler can still fill in the items that it will show.
        if (onPopup)
            onPopup();
        QComboBox::showPopup();
    }
};

QStringList toQtList(std::span<const std::u16string> texts)
{
    QStringList list;
    for (const std::u16string& text : texts)
        list.push_back(toQt(text));
    return list;
}

// Returns whether the control takes the spare room of its row, or of its column.
bool grows(const KTControl& control, Kind within)
{
    switch (control.kind) {
    case Kind::tree:
    case Kind::table:
    case Kind::listBox:
    case Kind::textArea:
        return true;
    // These widen in a row but gain nothing from more height in a column.
    case Kind::text:
    case Kind::edit:
        return within == Kind::row;
    default:
        // Any other container grows if something inside it wants height. So a row with a table
        // takes the spare height of its column, while a row with only an edit does not.
        return (within == Kind::row && (control.kind == Kind::group || control.kind == Kind::form))
            || std::ranges::any_of(control.children, [&](const auto& child) { return grows(*child, Kind::column); });
    }
}

} // namespace

// The widget of one control. It keeps its control alive, and stops reporting events when it is destroyed.
class QtControlView final : public QObject {
public:
    QtControlView(QtDialogWindow& window, std::shared_ptr<KTControl> control)
        : m_window(window)
        , m_control(std::move(control))
        , m_widget(createWidget())
    {
        m_widget->installEventFilter(this);
    }
    ~QtControlView() override
    {
        // The widget can outlive its view, because createChildren() deletes old widgets later.
        // Connections with the view as receiver end by themselves, but this function holds a plain
        // pointer to the view and must be reset.
        if (auto* box = dynamic_cast<ComboBox*>(m_widget))
            box->onPopup = nullptr;
    }

    QWidget* getWidget() const { return m_widget; }
    void refresh();

private:
    QWidget* createWidget();
    QWidget* createLabel();
    QWidget* createIcon(QStyle::StandardPixmap);
    QWidget* createButton(QAbstractButton*);
    QWidget* createEdit();
    QWidget* createTextArea();
    QWidget* createComboBox();
    QWidget* createList();
    void createChildren();
    void refreshChildren();
    void refreshComboBox(QComboBox&);
    void refreshList(QTreeWidget&);
    QWidget* findInput() const;
    bool eventFilter(QObject*, QEvent*) override;

    // Runs a member of the dialog for this control. The view may be destroyed before that returns.
    template <typename Action, typename... Arguments>
    void report(Action action, Arguments... arguments)
    {
        // The action or the refresh after it can destroy this view. Therefore the call uses a
        // local reference to the window and its own share of the control, not the members.
        QtDialogWindow& window = m_window;
        window.act([&, control = m_control] { (window.getDialog().*action)(*control, arguments...); });
    }

    QtDialogWindow& m_window;
    // Must be declared before the widget, since createWidget() reads it during initialization. For
    // the root it owns nothing, as the root control is part of the dialog, which must outlive the
    // window.
    const std::shared_ptr<KTControl> m_control;
    QWidget* const m_widget; // its parent widget owns it
    std::vector<std::unique_ptr<QtControlView>> m_children;
    // The items that the widget holds now. It has no value before the first refresh, so even an
    // empty list counts as new then and a tree gets its nodes.
    std::optional<std::vector<std::u16string>> m_shownItems;
};

// --- Creating the widgets

QWidget* QtControlView::createWidget()
{
    switch (m_control->kind) {
    case Kind::column:
    case Kind::row:
    case Kind::form:
    case Kind::gap:
        return new QWidget;
    case Kind::group:
        return new QGroupBox(toQt(m_control->text));
    case Kind::text:
    case Kind::caption:
    case Kind::heading:
    case Kind::line:
        return createLabel();
    case Kind::stopIcon:
        return createIcon(QStyle::SP_MessageBoxCritical);
    case Kind::questionIcon:
        return createIcon(QStyle::SP_MessageBoxQuestion);
    case Kind::warningIcon:
        return createIcon(QStyle::SP_MessageBoxWarning);
    case Kind::pageSample:
        return new PageSample(m_control->sample);
    case Kind::edit:
    case Kind::password:
        return createEdit();
    case Kind::textArea:
        return createTextArea();
    case Kind::checkBox:
        return createButton(new QCheckBox);
    case Kind::radioButton:
        return createButton(new QRadioButton);
    case Kind::button:
        return createButton(new QPushButton);
    case Kind::dropDownList:
    case Kind::comboBox:
        return createComboBox();
    case Kind::listBox:
    case Kind::table:
    case Kind::tree:
        break;
    }
    return createList();
}

QWidget* QtControlView::createLabel()
{
    auto* label = new QLabel;
    label->setTextFormat(Qt::PlainText);
    // A text with a label is a field in a form and stays on one line; free text wraps.
    label->setWordWrap(m_control->kind == Kind::text && m_control->label.empty());
    QFont font = label->font();
    font.setBold(m_control->kind == Kind::heading);
    label->setFont(font);
    if (m_control->kind == Kind::line) {
        label->setFrameStyle(int(QFrame::HLine) | QFrame::Sunken);
        label->setFixedHeight(label->lineWidth() * 2);
    }
    return label;
}

QWidget* QtControlView::createIcon(QStyle::StandardPixmap icon)
{
    auto* label = new QLabel;
    const int size = label->style()->pixelMetric(QStyle::PM_MessageBoxIconSize);
    label->setPixmap(label->style()->standardIcon(icon).pixmap(size));
    label->setAlignment(Qt::AlignTop);
    return label;
}

QWidget* QtControlView::createButton(QAbstractButton* button)
{
    button->setAutoExclusive(false); // the dialog decides
    // Makes the button square.
    if (auto* push = qobject_cast<QPushButton*>(button); push && m_control->text == u"...")
        push->setFixedWidth(push->sizeHint().height());
    // Qt has already toggled the button, but click() works out isChecked by itself, and the
    // refresh then sets the button to that.
    connect(button, &QAbstractButton::clicked, this, [this] { report(&KTDialog::click); });
    return button;
}

QWidget* QtControlView::createEdit()
{
    auto* edit = new QLineEdit;
    edit->setEchoMode(m_control->kind == Kind::password ? QLineEdit::Password : QLineEdit::Normal);
    // textEdited reports only what the user types, not setText().
    connect(edit, &QLineEdit::textEdited, this,
        [this](const QString& text) { report(&KTDialog::type, text.toStdU16String()); });
    return edit;
}

QWidget* QtControlView::createTextArea()
{
    auto* edit = new QPlainTextEdit;
    edit->setTabChangesFocus(true);
    edit->setMaximumHeight(edit->fontMetrics().height() * (m_control->isReadOnly ? 4 : 8));
    // This signal also comes when refresh() sets the text; act() drops it then.
    connect(edit, &QPlainTextEdit::textChanged, this,
        [this, edit] { report(&KTDialog::type, edit->toPlainText().toStdU16String()); });
    return edit;
}

QWidget* QtControlView::createComboBox()
{
    auto* box = new ComboBox;
    box->onPopup = [this] { report(&KTDialog::notify, Event::droppedDown); };
    // activated comes only from the user, and also when the same item is chosen again.
    connect(box, &QComboBox::activated, this, [this](int item) { report(&KTDialog::select, item); });
    if (m_control->kind == Kind::comboBox) {
        box->setEditable(true);
        // The items belong to the dialog, so Qt must not add typed text to them. Without a
        // completer, the text stays as the user typed it.
        box->setInsertPolicy(QComboBox::NoInsert);
        box->setCompleter(nullptr);
        connect(box->lineEdit(), &QLineEdit::textEdited, this,
            [this](const QString& text) { report(&KTDialog::type, text.toStdU16String()); });
    }
    return box;
}

// Each item holds its index; the nodes above the items of a tree hold none.
QWidget* QtControlView::createList()
{
    auto* list = new QTreeWidget;
    list->setRootIsDecorated(m_control->kind == Kind::tree);
    list->setHeaderHidden(m_control->kind != Kind::table);
    if (m_control->kind == Kind::table) {
        list->setHeaderLabels(toQtList(m_control->headings));
        list->header()->setSectionResizeMode(QHeaderView::Stretch);
    }
    connect(list, &QTreeWidget::itemSelectionChanged, this, [this, list] {
        // Without a selection, or on a node above the items, the variant is invalid and the dialog
        // gets -1.
        const QVariant item =
            list->selectedItems().isEmpty() ? QVariant() : list->selectedItems()[0]->data(0, Qt::UserRole);
        report(&KTDialog::select, item.isValid() ? item.toInt() : KTControl::none);
    });
    connect(
        list, &QTreeWidget::itemDoubleClicked, this, [this] { report(&KTDialog::notify, Event::doubleClicked); },
        Qt::QueuedConnection); // the handler may delete the item
    return list;
}

bool QtControlView::eventFilter(QObject*, QEvent* event)
{
    if (event->type() == QEvent::FocusIn && m_control->kind == Kind::dropDownList)
        report(&KTDialog::notify, Event::focused);
    // The event still goes on to the widget.
    return false;
}

// --- Showing changes. Only what differs is set, so the caret and the scroll position stay.

QWidget* QtControlView::findInput() const { return m_children.empty() ? m_widget : m_children.front()->findInput(); }

void QtControlView::createChildren()
{
    // The views go first, so that old widgets waiting for deletion no longer report anything.
    m_children.clear();
    // A widget keeps its first layout and refuses another until that one is deleted.
    delete m_widget->layout();
    // This also catches the labels that a form made for its lines. Deeper widgets are deleted with
    // their parents.
    for (QWidget* old : m_widget->findChildren<QWidget*>(Qt::FindDirectChildrenOnly)) {
        old->hide();
        old->deleteLater(); // it may be in the middle of an event
    }

    const Kind kind = m_control->kind;
    auto* form = kind == Kind::form || kind == Kind::group ? new QFormLayout(m_widget) : nullptr;
    auto* box = form ? nullptr
                     : new QBoxLayout(kind == Kind::row ? QBoxLayout::LeftToRight : QBoxLayout::TopToBottom, m_widget);
    // Nested containers would otherwise be indented a little more at each level. A group keeps its
    // margins inside the frame.
    if (kind != Kind::group)
        m_widget->layout()->setContentsMargins({});
    for (const auto& child : m_control->children) {
        constexpr int mostOfTheRoom = 100;
        QWidget* widget = m_children.emplace_back(std::make_unique<QtControlView>(m_window, child))->m_widget;
        // A growing control gets a stretch of 100, a gap 1 and the rest 0. So a gap takes all the
        // spare room when nothing grows, and about a hundredth of it beside one growing control.
        if (box)
            box->addWidget(widget, grows(*child, kind) ? mostOfTheRoom : child->kind == Kind::gap);
        else if (child->label.empty())
            form->addRow(widget);
        else
            form->addRow(new QLabel(toQt(child->label)), widget);
    }
}

void QtControlView::refreshChildren()
{
    // Compares which controls there are and in what order, not their contents. A child that was
    // added, removed or moved rebuilds all of them; a changed text does not.
    if (!std::ranges::equal(m_children, m_control->children, {}, &QtControlView::m_control))
        createChildren();
    auto* form = qobject_cast<QFormLayout*>(m_widget->layout());
    QLabel* caption = nullptr;
    for (const auto& view : m_children) {
        view->refresh();
        // The label of a form line is no control of its own, so it has to follow the state of its
        // field.
        if (auto* label = form ? qobject_cast<QLabel*>(form->labelForField(view->m_widget)) : nullptr) {
            label->setTextFormat(Qt::PlainText);
            label->setVisible(view->m_control->isVisible);
            label->setEnabled(view->m_control->isEnabled);
            caption = label;
        }
        // Qt moves the focus to the buddy when the access key is pressed. For a row with an edit
        // and a button, findInput() descends to the edit. The label of a form line leads to its
        // own field, a caption to the control after it.
        if (caption)
            caption->setBuddy(view->findInput());
        caption = view->m_control->kind == Kind::caption ? static_cast<QLabel*>(view->m_widget) : nullptr;
    }
}

void QtControlView::refreshComboBox(QComboBox& box)
{
    // Refilling drops the current entry and the text, so it happens only for changed items and
    // before both are set.
    if (m_shownItems != m_control->items) {
        m_shownItems = m_control->items;
        box.clear();
        box.addItems(toQtList(m_control->items));
    }
    if (box.currentIndex() != m_control->selection)
        box.setCurrentIndex(m_control->selection);
    // Must come after the index, because changing that also changes the text. When the user types,
    // the selection becomes -1, which empties the field, and the typed text is put back here.
    if (box.isEditable() && box.currentText() != toQt(m_control->text))
        box.setEditText(toQt(m_control->text));
}

void QtControlView::refreshList(QTreeWidget& list)
{
    const KTControl& control = *m_control;
    // Six items under three headings make two rows, the second from items 3 to 5. A table needs at
    // least one heading, since the count divides the items.
    const std::size_t columns = control.kind == Kind::table ? control.headings.size() : 1;
    const std::size_t depth = control.kind == Kind::tree ? control.headings.size() : 0;
    const bool isNew = m_shownItems != control.items;
    if (isNew)
        list.clear();
    QTreeWidgetItem* parent = list.invisibleRootItem();
    // Goes down the chain of nodes, creating it for new items, so that the parent ends as the node
    // that holds the items. Headings "A" and "B" give A with B inside, and the items lie in B.
    for (std::size_t level = 0; level < depth; ++level) {
        if (isNew)
            (new QTreeWidgetItem(parent, {toQt(control.headings[level])}))
                ->setIcon(0, list.style()->standardIcon(QStyle::SP_DirIcon));
        parent = parent->child(0);
    }
    if (isNew) {
        m_shownItems = control.items;
        for (std::size_t row = 0; row < control.items.size() / columns; ++row) {
            const QStringList cells = toQtList(std::span(control.items).subspan(row * columns, columns));
            (new QTreeWidgetItem(parent, cells))->setData(0, Qt::UserRole, int(row));
        }
        // Happens only after a refill, so an ordinary refresh doesn't open what the user has
        // collapsed.
        list.expandAll();
    }
    if (!control.hasSelection())
        list.clearSelection();
    else if (!parent->child(control.selection)->isSelected())
        list.setCurrentItem(parent->child(control.selection));
}

void QtControlView::refresh()
{
    const KTControl& control = *m_control;
    KTDialog& dialog = m_window.getDialog();
    const QString text = toQt(control.text);
    if (auto* button = qobject_cast<QAbstractButton*>(m_widget)) {
        button->setText(text);
        button->setChecked(control.isChecked);
        if (auto* push = qobject_cast<QPushButton*>(button)) {
            // Otherwise a push button in a QDialog becomes the default one when it gets the focus,
            // against the dialog's choice.
            push->setAutoDefault(false);
            push->setDefault(&control == dialog.defaultButton);
        }
    } else if (auto* edit = qobject_cast<QLineEdit*>(m_widget)) {
        edit->setReadOnly(control.isReadOnly);
        if (edit->text() != text)
            edit->setText(text);
    } else if (auto* area = qobject_cast<QPlainTextEdit*>(m_widget)) {
        area->setReadOnly(control.isReadOnly);
        if (area->toPlainText() != text)
            area->setPlainText(text);
    } else if (auto* box = qobject_cast<QComboBox*>(m_widget)) {
        refreshComboBox(*box);
    } else if (auto* list = qobject_cast<QTreeWidget*>(m_widget)) {
        refreshList(*list);
    } else if (auto* sample = dynamic_cast<PageSample*>(m_widget)) {
        sample->show(control.sample);
    } else if (control.kind == Kind::text || control.kind == Kind::caption || control.kind == Kind::heading) {
        static_cast<QLabel*>(m_widget)->setText(text);
    } else {
        // Lines and icons also end here. Without children, nothing is built for them.
        refreshChildren();
    }
    m_widget->setEnabled(control.isEnabled);
    m_widget->setVisible(control.isVisible);
    // Comes after enabling and showing, because a disabled widget doesn't accept the focus.
    if (&control == dialog.nextFocus)
        m_widget->setFocus();
}

// --- The window

QtDialogWindow::QtDialogWindow(KTDialog& dialog)
    : m_dialog(dialog)
    , m_root(std::make_unique<QtControlView>(*this, std::shared_ptr<KTControl>(std::shared_ptr<void>(), &dialog.root)))
{
    (new QVBoxLayout(this))->addWidget(m_root->getWidget());
    setWindowTitle(toQt(dialog.title));
    // Creates the widgets below the root, which the size hints depend on.
    refresh();
    const QFontMetrics font = fontMetrics();
    const int width = std::max(sizeHint().width(), dialog.leastWidth * font.averageCharWidth());
    // Wrapped text needs more height in a narrow window, so the height follows from the final
    // width. With a least width of 60 and characters of 7 pixels, that is at least 420.
    const int height = hasHeightForWidth() ? heightForWidth(width) : sizeHint().height();
    resize(width, std::max(height, dialog.leastHeight * font.height()));
}

// Widgets can still send signals while they are destroyed. The flag keeps these from the dialog.
QtDialogWindow::~QtDialogWindow() { m_isRefreshing = true; }

void QtDialogWindow::refresh()
{
    m_isRefreshing = true;
    m_root->refresh();
    // The request counts once; if it stayed, later refreshes would pull the focus back from where
    // the user moved it.
    m_dialog.nextFocus = nullptr;
    setCursor(m_dialog.isBusy ? Qt::BusyCursor : Qt::ArrowCursor);
    // This closes the window for either result. Which one it was remains in the dialog.
    if (m_dialog.result)
        accept();
    m_isRefreshing = false;
}

void QtDialogWindow::act(const std::function<void()>& action)
{
    // Once there is a result, late events such as a queued double click change nothing.
    if (m_isRefreshing || m_dialog.result)
        return;
    action();
    refresh();
}

void QtDialogWindow::reject()
{
    // Qt calls this for Escape and the close box. The base class is not called, so the window
    // stays open if onCancel() sets no result; otherwise refresh() closes it.
    act([this] { m_dialog.onCancel(); });
}
