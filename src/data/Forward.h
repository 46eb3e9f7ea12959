#pragma once

class DBConnectionInfo;
class DBConnectionUseGuard;
class DBDatabaseDefinition;
class DBDatabaseField;
class DBDatabaseQuery;
class DBDatabaseTable;
class DBLinkGroup;
class DBRowset;
class DBTableLink;
struct DBFieldMapping;
struct DBFieldPlace;
struct DBParameterInfo;
struct DBTableAddInfo;

class DSPromptingVarValue;
class RDReportDefinition;
