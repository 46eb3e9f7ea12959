/*
 * Lets headers refer to the cube types without including their definitions.
 */
#pragma once

class OlapHierarchy;
class OlapResult;
class OlapSession;
class OlapView;
struct OlapAxis;
struct OlapDimension;
struct OlapMember;
struct OlapPosition;
