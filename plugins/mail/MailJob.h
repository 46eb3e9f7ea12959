#pragma once

#include "plugins/destination/DestinationPlugin.h"

// Any of these may be null. Addresses are separated by semicolons or commas.
struct Mail {
    const char16_t* to;
    const char16_t* cc;
    const char16_t* bcc;
    const char16_t* subject;
    const char16_t* message;
};

// Hands the mail, with the files of an export attached, to the system's sendmail.
void sendMail(const Mail&, const QPDJobRecord&, const QPDExportRecord&);
std::string encodeMail(const Mail&);

// The job of both kinds of mail. Their logon isn't used, since sendmail takes none.
template <typename Options>
class MailJob final : public QPDJob {
public:
    MailJob(const QPDJobRecord& record, const QPOptions* options)
        : m_record(record)
        , m_options(qpOptionsOrDefaults<Options>(options))
        , m_mail {m_options.to, m_options.cc, nullptr, m_options.subject, m_options.message}
    {
        if constexpr (requires { m_options.bcc; })
            m_mail.bcc = m_options.bcc;
    }

    const QPOptions* getOptions() const override { return &m_options; }
    std::string encodeOptions() const override { return encodeMail(m_mail); }
    void deliver(const QPDExportRecord& exported) override { sendMail(m_mail, m_record, exported); }

private:
    const QPDJobRecord& m_record;
    const Options m_options;
    Mail m_mail;
};
