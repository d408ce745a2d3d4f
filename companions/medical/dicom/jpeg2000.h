// This teaches DCMTK to decode JPEG 2000, which it leaves to others.
#pragma once

namespace orva::medical {

void RegisterJpeg2000Decoder(); // call it once

} // namespace orva::medical
