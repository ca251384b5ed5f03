// The smallest network there is, in plain C: one unit learns the line through four points.
#include <quorvel/c_api.h>
#include <stdio.h>
#include <stdlib.h>
#include <zorbel/c_api.h>

// Ends the program at the first failed call, so code after a check can rely on its results.
static void check(int status) {
  if (status == 0) return;
  fprintf(stderr, "%s\n", QVGetLastError());
  exit(1);
}

static QVOperatorHandle find(const char* name) {
  QVOperatorHandle op;
  check(ZBGetOpHandle(name, &op));
  return op;
}

// Returns a new float32 array that the caller frees. The size counts elements, not bytes, and must
// be the product of the shape: 4 for {4, 1}.
static QVNDArrayHandle array(uint32_t ndim, const uint32_t* shape, const float* values,
                             size_t size) {
  QVNDArrayHandle result;
  check(QVNDArrayCreate(shape, ndim, QV_CPU, 0, 0, &result));
  check(QVNDArraySyncCopyFromCPU(result, values, size));
  return result;
}

int main(void) {
  uint32_t count;
  const char** names;
  check(QVListAllOpNames(&count, &names));  // makes the layers known

  const char *num_hidden = "num_hidden", *units = "1";
  QVSymbolHandle data, dense, loss;
  check(QVSymbolCreateVariable("data", &data));
  check(QVSymbolCreateAtomicSymbol(find("FullyConnected"), 1, &num_hidden, &units, &dense));
  // Weight and bias are left open and become variables named after the layer. The loss gets its
  // label variable in the same way.
  check(QVSymbolCompose(dense, "dense", 1, NULL, &data));
  check(QVSymbolCreateAtomicSymbol(find("LinearRegressionOutput"), 0, NULL, NULL, &loss));
  check(QVSymbolCompose(loss, "loss", 1, NULL, &dense));

  // The arguments, in the order of QVSymbolListArguments: data, dense_weight, dense_bias,
  // loss_label.
  const uint32_t column[] = {4, 1}, one[] = {1, 1};
  // The points lie exactly on y = 2x + 1: for x = 2, y is 5.
  const float x[] = {-1, 0, 1, 2}, y[] = {-1, 1, 3, 5}, zero = 0;
  QVNDArrayHandle arrays[] = {array(2, column, x, 4), array(2, one, &zero, 1),
                              array(1, one, &zero, 1), array(2, column, y, 4)};
  // Data and label are not learned, so they have no gradient array.
  QVNDArrayHandle gradients[] = {NULL, array(2, one, &zero, 1), array(1, one, &zero, 1), NULL};
  uint32_t requests[] = {QV_GRAD_NULL, QV_GRAD_WRITE, QV_GRAD_WRITE, QV_GRAD_NULL};
  QVExecutorHandle executor;
  check(QVExecutorBind(loss, QV_CPU, 0, 4, arrays, gradients, requests, 0, NULL, &executor));

  // These calls only queue their work. The library's threads do it meanwhile.
  const char *lr = "lr", *rate = "0.1";
  for (int step = 0; step < 100; ++step) {
    check(QVExecutorForward(executor, 1));
    check(QVExecutorBackward(executor, 0, NULL));
    for (int i = 1; i <= 2; ++i) {
      // The weight array is input and output at once. The executor is bound to the same memory, so
      // its next forward pass sees the update.
      QVNDArrayHandle inputs[] = {arrays[i], gradients[i]}, *outputs = &arrays[i];
      int num_outputs = 1;
      check(
          QVImperativeInvoke(find("sgd_update"), 2, inputs, &num_outputs, &outputs, 1, &lr, &rate));
    }
  }

  float weight, bias;
  // Waits for the queued steps that write the weight; a failure among them is reported here.
  check(QVNDArraySyncCopyToCPU(arrays[1], &weight, 1));
  check(QVNDArraySyncCopyToCPU(arrays[2], &bias, 1));
  printf("y = %.2f x + %.2f\n", weight, bias);

  QVExecutorFree(executor);
  for (int i = 0; i < 4; ++i) {
    QVNDArrayFree(arrays[i]);
    // Null for data and label, which the free function accepts.
    QVNDArrayFree(gradients[i]);
  }
  QVSymbolFree(loss);
  QVSymbolFree(dense);
  QVSymbolFree(data);
  return 0;
}
