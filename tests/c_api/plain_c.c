/* Both headers as a C compiler sees them, and the program that the first one shows. */
#include <quorvel/c_api.h>
#include <quorvel/c_predict_api.h>
#include <zorbel/c_api.h>

int ComputeRoots(const float* squares, float* roots, uint32_t size) {
  QVOperatorHandle op;
  QVNDArrayHandle input;
  QVNDArrayHandle* outputs = NULL;
  int num_outputs = 0;

  if (ZBGetOpHandle("sqrt", &op) != 0 || QVNDArrayCreate(&size, 1, QV_CPU, 0, 0, &input) != 0 ||
      QVNDArraySyncCopyFromCPU(input, squares, size) != 0 ||
      QVImperativeInvoke(op, 1, &input, &num_outputs, &outputs, 0, NULL, NULL) != 0 ||
      QVNDArraySyncCopyToCPU(outputs[0], roots, size) != 0) {
    return -1;
  }
  QVNDArrayFree(outputs[0]);
  return QVNDArrayFree(input);
}
