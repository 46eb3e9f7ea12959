#include "dialogs/qt/QtWindows.h"

#include <QBoxLayout>
#include <QBuffer>
#include <QKeyEvent>
#include <QShortcut>
#include <QWebEnginePage>
#include <QWebEngineProfile>
#include <QWebEngineScript>
#include <QWebEngineScriptCollection>
#include <QWebEngineUrlRequestJob>
#include <QWebEngineUrlScheme>
#include <QWebEngineUrlSchemeHandler>
#include <QWebEngineView>
#include <unistd.h>

namespace {

// Pages are served from memory under this scheme. Unlike a data URL, it has no limit on their size.
constexpr const char* pageScheme = "mobelux-prompt";

// The page submits through window.external. The script keeps the values, and signals with a console message.
constexpr const char* submitSignal = "mobelux-submit";
constexpr const char* externalObject = R"(
    window.promptingExternal = {
        submit(handle, value) {
            this.values = [String(handle), String(value)];
            console.log("mobelux-submit");
        }
    };
    Object.defineProperty(window, "external", {value: window.promptingExternal});
)";

class PageSource final : public QWebEngineUrlSchemeHandler {
public:
    QByteArray html;

private:
    void requestStarted(QWebEngineUrlRequestJob* job) override
    {
        auto* buffer = new QBuffer(job);
        buffer->setData(html);
        job->reply("text/html;charset=utf-8", buffer);
    }
};

class Page final : public QWebEnginePage {
public:
    using QWebEnginePage::QWebEnginePage;
    std::function<void()> onSubmit;

private:
    bool acceptNavigationRequest(const QUrl& url, NavigationType, bool) override { return url.scheme() == pageScheme; }
    void javaScriptConsoleMessage(JavaScriptConsoleMessageLevel, const QString& message, int, const QString&) override
    {
        if (message == submitSignal)
            onSubmit();
    }
};

class PromptWindow final : public QDialog {
public:
    explicit PromptWindow(const plat::Prompt& prompt)
        : m_prompt(prompt)
    {
        QWebEngineScript script;
        script.setSourceCode(externalObject);
        script.setInjectionPoint(QWebEngineScript::DocumentCreation);
        script.setWorldId(QWebEngineScript::MainWorld);
        m_page.scripts().insert(script);
        m_page.onSubmit = [this] { evaluate("promptingExternal.values", &PromptWindow::submit); };
        m_profile.installUrlSchemeHandler(pageScheme, &m_source);
        connect(&m_page, &QWebEnginePage::renderProcessTerminated, this, [this] { done(Rejected); });

        m_view.setPage(&m_page);
        m_view.setContextMenuPolicy(Qt::NoContextMenu);
        (new QVBoxLayout(this))->addWidget(&m_view);
        layout()->setContentsMargins({});
        new QShortcut(Qt::Key_Escape, this, [this] { reject(); }); // the page has the focus, and would keep the key
        setWindowTitle(toQt(prompt.title));
        resize(fontMetrics().averageCharWidth() * 110, fontMetrics().height() * 36);
        showPage(prompt.firstPage);
        m_view.setFocus();
    }
    ~PromptWindow() override { m_isBusy = true; }

private:
    void showPage(const plat::PromptPage& page)
    {
        m_okFunction = toQt(page.okFunction);
        m_cancelFunction = toQt(page.cancelFunction);
        m_source.html = toQt(page.html).toUtf8();
        m_page.load(QUrl(QString("%1:page%2").arg(pageScheme).arg(++m_pageCount)));
    }

    // Hands the result of a script to a member, unless the page has been replaced or the window has closed meanwhile.
    void evaluate(const QString& script, void (PromptWindow::*use)(const QVariant&))
    {
        m_page.runJavaScript(script, [this, use, page = m_pageCount](const QVariant& value) {
            if (!m_isBusy && page == m_pageCount && isVisible())
                (this->*use)(value);
        });
    }

    void submit(const QVariant& submitted)
    {
        const QStringList values = submitted.toStringList();
        if (values.size() != 2)
            return;
        m_isBusy = true;
        const std::optional<plat::PromptPage> next =
            m_prompt.submit({{u"PROMPTING_CONTEXTHANLDE", values[0].toStdU16String()},
                {u"PROMPTING_VALUE", values[1].toStdU16String()}});
        m_isBusy = false;
        if (next)
            showPage(*next);
        else
            accept();
    }

    // The page's function submits by itself. If there is none, or if it fails, the window closes.
    void callPage(const QString& function)
    {
        if (function.isEmpty())
            accept();
        else
            evaluate(function + "(); true", &PromptWindow::closeUnless);
    }
    void closeUnless(const QVariant& hasRun)
    {
        if (!hasRun.toBool())
            accept();
    }

    void reject() override { callPage(m_cancelFunction); }
    void keyPressEvent(QKeyEvent* event) override
    {
        if (event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter)
            callPage(m_okFunction);
        else
            QDialog::keyPressEvent(event);
    }

    const plat::Prompt& m_prompt;
    QString m_okFunction;
    QString m_cancelFunction;
    int m_pageCount = 0;
    bool m_isBusy = false; // results of scripts are ignored
    PageSource m_source;
    QWebEngineProfile m_profile; // without a name, it keeps nothing on disk
    Page m_page {&m_profile};
    QWebEngineView m_view;
};

void prepareWebEngine()
{
    QWebEngineUrlScheme::registerScheme(QWebEngineUrlScheme(pageScheme));
    // The browser would end the host's process rather than run its sandbox as root.
    if (geteuid() == 0)
        qputenv("QTWEBENGINE_DISABLE_SANDBOX", "1");
}

} // namespace

QDialog* createPromptWindow(const plat::Prompt& prompt)
{
    [[maybe_unused]] static const bool isPrepared = (prepareWebEngine(), true);
    return new PromptWindow(prompt);
}
