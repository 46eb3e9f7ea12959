/*
 * Sends SQL over one connection that is logged on in the constructor and kept as long as the
 * object. run changes the data, and ask reads a single figure from the table facts.
 */
#pragma once

#include "components/query/ServerSQL.h"
#include "query/QEConnectionInfo.h"
#include "query/QERoot.h"

// Answers each question with a statement of its own, which selects the rows by a condition.
class PlainSql {
public:
    PlainSql(std::u16string_view driver, const KTString& text)
    {
        m_connection->setDriverName(driver);
        m_connection->setConnectionText(text);
        EXPECT_TRUE(m_connection->logOn().succeeded());
    }

    void run(const std::string& sql) // on a server
    {
        EXPECT_TRUE(askServer(m_connection->getSession()->getDatabase(), sql).succeeded()) << sql;
    }

    std::optional<double> ask(const std::string& aggregate, const std::string& condition)
    {
        // The cast brings counts and decimal sums to the one type that is fetched.
        auto statement = prepare("SELECT CAST(" + aggregate + " AS DOUBLE PRECISION) FROM facts WHERE " + condition);
        QEBlock block;
        const QEType types[] = {QEType::number};
        EXPECT_TRUE(statement->execute({}, types).succeeded() && statement->fetch(block).succeeded()) << condition;
        // An aggregate without GROUP BY returns one row even if no row matches, so row 0 exists,
        // and its NULL becomes an empty answer.
        return block.columns.at(0).isNull(0) ? std::nullopt : std::optional(block.columns[0].at<double>(0));
    }

private:
    std::unique_ptr<QEStatement> prepare(const std::string& sql)
    {
        return m_connection->getSession()->getDatabase().prepare(KTString::fromUtf8(sql)).take();
    }

    QERef<QEConnectionInfo> m_connection = plat::makeObject<QERoot>()->makeConnectionInfo();
};
