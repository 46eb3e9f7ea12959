#pragma once

class KTImage;
class KTOleItem;
class KTQuantizer;
class Printer;
struct KTPictureFormat;
