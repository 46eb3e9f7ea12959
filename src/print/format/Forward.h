#pragma once

#include "print/Forward.h"

class DSGroupSummaryValues;
class DSRowCursor;
class FLGridContext;
class KTPort;
class PFAreaInfoCache;
class PFFormattedPage;
class PFFormattedReportObject;
class PFFormattedSection;
class PFFormattedValue;
class PFGridInfo;
class PFGridSizes;
class PFGridView;
class PFInfo;
class PFPageFormatter;
class PFSectionInfo;
class RDArea;
class RDScriptTextLayout;
class SRRecordValueSnapshot;
struct PFContinuation;
struct PFObjectLook;
struct PFObjectRequest;
struct PFPageStartInfo;
struct PFReportObjectInfo;
