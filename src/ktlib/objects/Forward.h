/*
 * Lets headers use pointers and references to these classes without their definitions.
 */
#pragma once

class KTArchive;
class KTChange;
class KTObject;
class KTObjectWithDependencies;
class KTRecordArchive;
class KTStatusSink;
