#pragma once

class KTOleItem;
class KTQuantizer;
class Printer;
struct KTPictureFormat;
