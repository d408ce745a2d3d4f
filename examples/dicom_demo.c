/* Sends a photograph to a DICOM archive, then lists the studies there. The patient is the one in the DICOM.INI beside
 * this program. To try it without an archive: storescp 11112 (which takes the image, but answers no query).
 *
 *   dicom_demo HOST PORT AE_TITLE IMAGE.jpg
 */
#include "check.h"

static uint32_t OnFile(void* archive, const char* path, const char* uid, uint32_t done, uint32_t total, double percent,
                       uint32_t state, void* user) {
  (void)archive, (void)percent, (void)user;
  printf("%u of %u: %s (%s) %s\n", done, total, path, uid, state == ORVA_DICOM_FILE_DONE ? "stored" : "failed");
  return ORVA_DICOM_CONTINUE;
}

static void OnStudy(void* archive, const char* text, uint32_t length, void* user) {
  (void)archive, (void)length, (void)user;
  printf("\n%s", text);
}

int main(int count, char** arguments) {
  if (count != 5) {
    fprintf(stderr, "usage: dicom_demo HOST PORT AE_TITLE IMAGE.jpg\n");
    return EXIT_FAILURE;
  }
  const char* file = "orva-demo.DCM";
  Check(ORVA_DICOM_JPG_TO_DCM(arguments[4], file), "Converting the image");

  void* archive = NULL;
  Check(ORVA_CREATE_DICOM_WORKSTATION(arguments[1], (uint32_t)atoi(arguments[2]), arguments[3], "ORVA", &archive),
        "Creating the workstation");
  Check(ORVA_START_DICOM_WORKSTATION(archive), "Reaching the archive");
  Check(ORVA_REGISTER_DICOM_UPLOAD_STATUS_CALLBACK(archive, OnFile, NULL), "Registering a callback");
  Check(ORVA_START_DICOM_UPLOAD_FILE_OPERATION(archive, NULL, file, /*mayDecompress=*/1), "Uploading");

  Check(ORVA_SET_DICOM_QUERY_OPERATION_CONDITION_100(archive, NULL, /*patientName=*/"*", NULL, NULL, NULL, NULL, NULL),
        "Setting the condition");
  Check(ORVA_REGISTER_DICOM_QUERY_RESULT_CALLBACK_100(archive, OnStudy, NULL), "Registering a callback");
  Check(ORVA_START_DICOM_QUERY_OPERATION(archive, NULL, /*namesByTag=*/0, /*allInOne=*/0, /*asJson=*/0), "Querying");
  ORVA_DESTROY_DICOM_WORKSTATION(archive);
  return EXIT_SUCCESS;
}
