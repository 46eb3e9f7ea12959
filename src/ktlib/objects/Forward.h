#pragma once

class KTArchive;
class KTAssociationItem;
class KTBitArray;
class KTChange;
class KTIndexMapStringToOb;
class KTObArray;
class KTObject;
class KTObjectGrid;
class KTObjectWithDependencies;
class KTRecordArchive;
class KTSortableObject;
class KTSortedObArray;
class KTStatusSink;
