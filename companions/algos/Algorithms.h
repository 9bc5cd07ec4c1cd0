#pragma once

#include <pictral/companion/quillalgos.h>

// The algorithms as the library calls them: with the work record of a capture, whose first image they replace or
// change. They give 0 or one of these.
namespace algos {

enum Status { DONE = 0, NO_PICTURE = 1, NO_MEMORY = 2, STOPPED = 3 };

int mergeFrames(PictralData* record);
int fuseExposures(PictralData* record);
int fuseRawExposures(PictralData* record);  // of frames as the sensor saw them, or of pictures
int denoisePicture(PictralData* record);
int sharpenPicture(PictralData* record);
int beautifyFaces(PictralData* record);
int developRaw(PictralData* record);
int developQuick(PictralData* record);  // only what the picture will show, in the size of the quick picture
int drawWatermark(PictralData* record);
int findPeople(PictralData* record);  // masks for the pre-processing result, unless there are some
int scalePicture(PictralData* record);

// The merge of a deferred capture may be stopped at any time; it then leaves the record as it was, but
// for raw frames that were developed.
int stopMerge(PictralData* record);
int forgetStoppedMerge(PictralData* record);
void estimateMerge(AlgoCost* cost);

}  // namespace algos
