/*
 * Declares the document classes by name for headers that need only pointers or references.
 */
#pragma once

class KTDoc;
class KTDocItem;
class KTOleStreamFile;
class KTSummInfo;
