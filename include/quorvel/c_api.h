/*!
 * \file c_api.h
 * \brief The C interface of quorvel: arrays, operators, symbols, executors and data.
 *
 * Everything the library does can be reached from here, by a program or by a language binding. To
 * run a trained network and nothing else, c_predict_api.h is enough.
 *
 * A complete program, which computes six square roots:
 *
 *     #include <quorvel/c_api.h>
 *     #include <stdio.h>
 *     #include <zorbel/c_api.h>
 *
 *     int main(void) {
 *       const uint32_t shape[] = {2, 3};
 *       const float squares[] = {0, 1, 4, 9, 16, 25};
 *       float roots[6];
 *       QVOperatorHandle op;
 *       QVNDArrayHandle input;
 *       QVNDArrayHandle* outputs = NULL;  // null asks for new arrays, at each call
 *       int num_outputs = 0;
 *
 *       if (ZBGetOpHandle("sqrt", &op) != 0 ||
 *           QVNDArrayCreate(shape, 2, QV_CPU, 0, 0, &input) != 0 ||
 *           QVNDArraySyncCopyFromCPU(input, squares, 6) != 0 ||
 *           QVImperativeInvoke(op, 1, &input, &num_outputs, &outputs, 0, NULL, NULL) != 0 ||
 *           QVNDArraySyncCopyToCPU(outputs[0], roots, 6) != 0) {
 *         fprintf(stderr, "%s\n", QVGetLastError());
 *         return 1;
 *       }
 *       for (int i = 0; i < 6; ++i) printf("%g\n", roots[i]);
 *       QVNDArrayFree(outputs[0]);
 *       QVNDArrayFree(input);
 *       return 0;
 *     }
 *
 * Rules that hold for every function, unless its own description says otherwise:
 *
 * Status. A function returns 0 when it has succeeded and -1 when it has failed. QVGetLastError()
 * then tells why; a message that names a failed check is also printed to stderr. A failed call
 * writes no handle; its other results have no defined value.
 *
 * Handles. An object is known by its handle. Whoever receives a handle owns it and frees it with
 * the free function of its kind, which accepts a null handle. Handles of operators, array functions
 * and iterator kinds belong to the library and are never freed.
 *
 * Texts and lists. What a caller passes in is copied if it is needed after the call. What a
 * function hands out belongs to the library: a list stays valid until the same thread ends or calls
 * the same function again, a text or saved bytes until it ends or is given the next. An empty list
 * is a null pointer with a count of 0. When a list holds handles, the handles are yours and
 * outlive the list.
 *
 * Null pointers. A null handle, text or result pointer is refused with a message that names the
 * parameter. A list may be null when its count is 0.
 *
 * Numbers in texts. Parameters are texts: "0.5", "(2,2)", "True". Numbers have a decimal point in
 * every locale, and what follows them is ignored: "0,5" is 0 and "1/255" is 1. After setlocale(),
 * printf() may write a learning rate as "0,01", and the network learns nothing, without a word.
 *
 * Work in progress. Operators, copies between arrays and executors only queue their work and
 * return; the library runs it on its own threads, in an order that gives every array the value it
 * would have if the calls had run one after the other. QVNDArraySyncCopyToCPU() waits for the
 * values it reads. The queue has no limit, and nothing interrupts a wait: a loop that reads no
 * results must wait every few steps.
 *
 * Failed work. When queued work fails, what it should have written is missing, and so is whatever
 * is computed from that. The next call that waits for such an array, copies it out or saves it
 * returns -1 with the message. Once the failure has been reported, the array can be filled again;
 * QVNDArrayWaitToWrite() makes it usable with the values it happens to hold. Training can go on,
 * but weights that the failure has reached stay as they are until it is reported.
 *
 * Threads. Any thread may call any function at any time. A single symbol, executor, iterator, store
 * or file is used by one thread at a time, and so are symbols made from one another while one of
 * them is changed. Arrays may be shared freely; what is copied out or saved is one state of an
 * array, whatever others do to it. Give each thread a seed of its own, or all draw the same random
 * numbers, and bind its executors there: the seed reaches no others, and with a "Dropout", say,
 * those of one thread take turns. The library's own threads use the cores that the process had when
 * it loaded the library, in forked processes too. They begin with the first calls, and take signals
 * as the thread does that makes these. Threads go on while the process exits: before that, join
 * those that use global objects or operators of your own.
 *
 * Forks. Call QVNDArrayWaitAll() before you fork: what was still queued or running is failed work
 * in the new process, which cannot go on with weights, states and stored values that it was to
 * update. Everything else can be used there: arrays, symbols, executors, stores, record files. A
 * data iterator serves only the process that made it; others can free it. Give each process a seed
 * of its own, too.
 */
#pragma once

#include <stdbool.h>
#include <stddef.h>
#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif
#pragma GCC visibility push(default)

/*! \brief An n-dimensional array: a view of memory that other arrays may share. */
typedef void* QVNDArrayHandle;
/*! \brief A registered operator; the operator handles of zorbel/c_api.h are the same. */
typedef void* QVOperatorHandle;
/*! \brief A registered array function. */
typedef void* QVFunctionHandle;
/*! \brief A graph of operators; the symbol handles of zorbel/c_api.h are the same. */
typedef void* QVSymbolHandle;
/*! \brief A symbol bound to the arrays it works on. */
typedef void* QVExecutorHandle;
/*! \brief A registered kind of data iterator. */
typedef void* QVDataIterCreator;
/*! \brief A data iterator. */
typedef void* QVDataIterHandle;
/*! \brief A key-value store. */
typedef void* QVKVStoreHandle;
/*! \brief A record file opened for writing or for reading. */
typedef void* QVRecordIOHandle;

/*! \brief Device types. This build computes on the CPU only. */
enum { QV_CPU = 1, QV_GPU = 2, QV_CPU_PINNED = 3 };

/*! \brief Element types of arrays; an array without memory of its own has the type -1. */
enum { QV_FLOAT32 = 0, QV_FLOAT64 = 1, QV_FLOAT16 = 2, QV_UINT8 = 3, QV_INT32 = 4 };

/*! \brief What an executor does with a gradient: nothing, store it, or add it to the array. */
enum { QV_GRAD_NULL = 0, QV_GRAD_WRITE = 1, QV_GRAD_ADD = 3 };

/* ---- Errors, random numbers, shutdown ---- */

/*!
 * \brief The message of the calling thread's latest failure, of a ZB function too.
 * \return A text that stays valid until the thread's next failure or its end; "" if there was no
 *         failure. Success does not clear it.
 */
const char* QVGetLastError(void);

/*!
 * \brief Seeds the random numbers of the operators that the calling thread invokes, and of the
 *        executors that it has bound or will bind, whichever thread runs those.
 * \param seed Equal seeds give equal numbers. All threads begin with the same one.
 */
int QVRandomSeed(int seed);

/*!
 * \brief Tells the library that the process is about to end.
 *
 * Work that has not started may be left out from now on. Its results then count as failed, which
 * other threads are told only after three seconds, and QVNDArrayWaitAll() not at all. What is done
 * can still be read and saved.
 *
 * A binding with operators of its own calls this before its language shuts down: see "Exit" in the
 * part on these.
 */
int QVNotifyShutdown(void);

/* ---- Arrays ---- */

/*!
 * \brief Makes an array without shape, type and memory, to stand where no array is meant.
 * \param out Receives the array.
 */
int QVNDArrayCreateNone(QVNDArrayHandle* out);

/*!
 * \brief Makes a float32 array; its values are undefined until something writes them.
 * \param shape The dimensions.
 * \param ndim Their number; 0 makes an array of one element.
 * \param device_type QV_CPU; on other devices only delayed arrays can be made.
 * \param device_id Number of the device; a negative one counts as 0 on the CPU.
 * \param delay_alloc If not 0, memory is taken only when the array is first used.
 * \param out Receives the array.
 */
int QVNDArrayCreate(const uint32_t* shape, uint32_t ndim, int device_type, int device_id,
                    int delay_alloc, QVNDArrayHandle* out);

/*!
 * \brief Makes an array like QVNDArrayCreate(), with any element type.
 * \param dtype The element type, QV_FLOAT32 to QV_INT32.
 */
int QVNDArrayCreateEx(const uint32_t* shape, uint32_t ndim, int device_type, int device_id,
                      int delay_alloc, int dtype, QVNDArrayHandle* out);

/*!
 * \brief Frees an array. Its memory goes with the last array that shares it, once pending work on
 *        it is done.
 */
int QVNDArrayFree(QVNDArrayHandle array);

/*!
 * \brief Makes an array that shares the rows `begin` to `end` - 1 of another.
 * \param array An array with at least one dimension.
 * \param begin First position along the first dimension.
 * \param end Position after the last; at least `begin` and at most the first dimension.
 * \param out Receives the array, which has as many dimensions as `array`.
 */
int QVNDArraySlice(QVNDArrayHandle array, uint32_t begin, uint32_t end, QVNDArrayHandle* out);

/*!
 * \brief Makes an array that shares one row of another.
 * \param array An array with at least one dimension.
 * \param index Position along the first dimension.
 * \param out Receives the array, without the first dimension; a row of a one-dimensional array has
 *            the shape (1).
 */
int QVNDArrayAt(QVNDArrayHandle array, uint32_t index, QVNDArrayHandle* out);

/*!
 * \brief Makes an array that shares the elements of another under a different shape.
 * \param array Any array.
 * \param ndim Number of the new dimensions.
 * \param dims The new dimensions. Their product is at most the element count of `array`; the new
 *             array begins at the same element.
 * \param out Receives the array.
 */
int QVNDArrayReshape(QVNDArrayHandle array, int ndim, const int* dims, QVNDArrayHandle* out);

/*!
 * \brief Tells an array's shape.
 * \param array Any array.
 * \param out_ndim Receives the number of dimensions, 0 for an array made by QVNDArrayCreateNone().
 * \param out_shape Receives the dimensions, which stay valid as long as the handle; left as it is
 *                  for an array made by QVNDArrayCreateNone().
 */
int QVNDArrayGetShape(QVNDArrayHandle array, uint32_t* out_ndim, const uint32_t** out_shape);

/*!
 * \brief Gives direct access to the elements of a float32 array in host memory.
 *
 * The call does not wait. Before you read, call QVNDArrayWaitToRead(); before you write,
 * QVNDArrayWaitToWrite().
 * \param array Any array.
 * \param out_data Receives the address of the first element, valid as long as an array that shares
 *                 the memory; null for an array made by QVNDArrayCreateNone().
 */
int QVNDArrayGetData(QVNDArrayHandle array, void** out_data);

/*!
 * \brief Tells an array's element type.
 * \param array Any array.
 * \param out_dtype Receives QV_FLOAT32 to QV_INT32, or -1 for an array made by
 *                  QVNDArrayCreateNone().
 */
int QVNDArrayGetDType(QVNDArrayHandle array, int* out_dtype);

/*!
 * \brief Tells the device of an array.
 * \param array Any array.
 * \param out_device_type Receives QV_CPU, QV_GPU or QV_CPU_PINNED, or 0 for an array made by
 *                        QVNDArrayCreateNone().
 * \param out_device_id Receives the number of the device.
 */
int QVNDArrayGetContext(QVNDArrayHandle array, int* out_device_type, int* out_device_id);

/*!
 * \brief Fills an array, after waiting for all pending work on it. The first time, a large one also
 *        waits for other work that is queued.
 * \param array The array to fill.
 * \param data Elements of the array's own type, row by row.
 * \param size Their number (not bytes), which must be the array's.
 */
int QVNDArraySyncCopyFromCPU(QVNDArrayHandle array, const void* data, size_t size);

/*!
 * \brief Copies an array's elements out, after waiting for the work that writes them.
 * \param array The array to read.
 * \param data Receives elements of the array's own type, row by row.
 * \param size Their number (not bytes), which must be the array's.
 */
int QVNDArraySyncCopyToCPU(QVNDArrayHandle array, void* data, size_t size);

/*! \brief Waits until everything that writes the array is done; fails if one of it failed. */
int QVNDArrayWaitToRead(QVNDArrayHandle array);

/*!
 * \brief Waits until everything that reads or writes the array is done. The first time, a large one
 *        also waits for other work that is queued, as in QVNDArraySyncCopyFromCPU().
 *
 * It fails if work on the array has failed and nobody has been told yet. Call it once more: from
 * then on the array counts as written, with whatever values it holds.
 */
int QVNDArrayWaitToWrite(QVNDArrayHandle array);

/*!
 * \brief Waits until all that any thread has queued by now is done; fails if any of it failed and
 *        no call has reported that yet.
 */
int QVNDArrayWaitAll(void);

/*!
 * \brief Saves arrays to one file, all as they are after the work that is queued now. Copies them
 *        first, which takes as much memory again.
 * \param fname Path of the file, which is replaced when the new one is whole; hard links keep the
 *              old one. A program that is killed before leaves a file *.tmp beside it.
 * \param num_args Number of arrays.
 * \param args The arrays.
 * \param keys As many names, or null to save none.
 */
int QVNDArraySave(const char* fname, uint32_t num_args, const QVNDArrayHandle* args,
                  const char* const* keys);

/*!
 * \brief Loads the arrays of a file that QVNDArraySave() wrote.
 * \param fname Path of the file.
 * \param out_size Receives the number of arrays.
 * \param out_arr Receives the arrays, all on the CPU.
 * \param out_name_size Receives the number of names: 0 or the number of arrays.
 * \param out_names Receives the names.
 */
int QVNDArrayLoad(const char* fname, uint32_t* out_size, QVNDArrayHandle** out_arr,
                  uint32_t* out_name_size, const char*** out_names);

/*!
 * \brief Writes one array to memory.
 * \param array Any array.
 * \param out_size Receives the number of bytes.
 * \param out_buf Receives the bytes.
 */
int QVNDArraySaveRawBytes(QVNDArrayHandle array, size_t* out_size, const char** out_buf);

/*!
 * \brief Makes an array from the bytes that QVNDArraySaveRawBytes() gave.
 * \param buf The bytes.
 * \param size Their number.
 * \param out Receives the array, which is on the CPU.
 */
int QVNDArrayLoadFromRawBytes(const void* buf, size_t size, QVNDArrayHandle* out);

/* ---- Operators on arrays ---- */

/*!
 * \brief Runs an operator on arrays, as a network would that does not train.
 * \param op The operator, from ZBGetOpHandle() of zorbel/c_api.h or from
 *           QVSymbolListAtomicSymbolCreators().
 * \param num_inputs Number of inputs.
 * \param inputs The input arrays, and behind them the states, which may be written: the averages of
 *               "BatchNorm", the momentum of "sgd_mom_update".
 * \param num_outputs Number of outputs: read when `*outputs` is given, else written.
 * \param outputs Where `*outputs` is null, it receives a list of new arrays; keep these, not the
 *                list. Else it is a list of arrays to write into, even if an earlier call has put
 *                it there; they must have the shapes and types of the results, and may be inputs.
 * \param num_params Number of parameters.
 * \param param_keys Their names. The first of equal names counts. One that holds the number of
 *                   inputs may be left out. An operator without parameters ignores what it is
 *                   given: "norm" is always that of the whole array.
 * \param param_vals Their values, written as texts.
 */
int QVImperativeInvoke(QVOperatorHandle op, int num_inputs, const QVNDArrayHandle* inputs,
                       int* num_outputs, QVNDArrayHandle** outputs, int num_params,
                       const char* const* param_keys, const char* const* param_vals);

/*
 * QVSymbolGetAtomicSymbolInfo() describes operators. This is what it leaves out:
 *
 * Arithmetic. "_plus", "_minus", "_mul", "_div", "_power", "_maximum" and "_minimum" combine two
 * arrays of one shape, "_equal", "_not_equal", "_greater", "_greater_equal", "_lesser" and
 * "_lesser_equal" compare them and give 1 or 0. With "_scalar" behind its name, each of these and
 * "_hypot" takes an array and a number, the parameter `scalar`. "_rminus_scalar", "_rdiv_scalar"
 * and "_rpower_scalar" have the number on the left.
 *
 * Filling. "_set_value" fills the array that is given as its output with the number `src`, and
 * "_copyto" copies its input there, of whatever type.
 *
 * Choosing. "softmax" turns the values along `axis` (the last one) into probabilities,
 * "log_softmax" into their logarithms. "pick" takes data and indices, and gives the value that each
 * index names along `axis`. "argmax_channel" gives the indices of the largest values along axis 1.
 * "pick", "argmax" and "argmin" need an `axis`. The last two pass over NaN; "max" and "min" may
 * give one that comes first.
 *
 * Indices. "pick", "batch_take" and "one_hot" take them as int32, "take" and "Embedding" in the
 * type of the table: uint8 reaches row 255, float16 row 2048. Those that an operator gives, such as
 * "argmax", have the type of its data, and so have labels and the lengths of sequences. "take" and
 * "Embedding" refuse an index outside the table. Elsewhere a wrong index, or a label beyond the
 * classes, passes in silence.
 *
 * Types. A result has the type of its data, and so have running sums: "Cast" bytes and float16
 * before you add them up. A scalar takes that type first: 0.5 is 0 for integers, 300 is 44 for
 * uint8. Most other parameters have the precision of float32, even for float64, and so has what
 * "normal" and "uniform" draw. Some operators take few types:
 *
 *     float32           dot, batch_dot, sort, argsort, topk, Pad, Crop, Correlation, BatchNorm,
 *                       InstanceNorm, L2Normalization, LRN, LeakyReLU, SoftmaxActivation,
 *                       GridGenerator, IdentityAttachKLSparseReg, regression outputs, detection
 *     float32, float64  FullyConnected, Convolution, Deconvolution, SpatialTransformer, norm
 *
 * Layers. Five need a second look:
 *
 *     BatchNorm           holds gamma at 1, in prediction too, unless fix_gamma is False; eps is
 *                         0.001. To keep one fixed while others learn, set use_global_stats, and
 *                         ask for no gradients of its gamma and beta.
 *     SoftmaxOutput       wants preserve_shape for (batch, steps, classes), and multi_output for
 *                         (batch, classes, positions). Else each first index is one softmax, and
 *                         most labels are not read. With multi_output, "null" divides the gradient
 *                         by the number of positions. Labels that are probabilities know neither
 *                         normalization nor use_ignore.
 *     MakeLoss            divides by all dimensions but the last with "batch".
 *     regression outputs  divide by the number of label values of an instance.
 *     SpatialTransformer  extrapolates beyond the left and upper edge; "BilinearSampler" gives 0.
 *
 * "SoftmaxOutput", "Softmax" and "SVMOutput" store their gradient even when asked to add it. The
 * gradient array of a label is left as it is. "max", "min" and "Pooling_v1" give the whole gradient
 * to each of several equal extremes. "floor", "ceil", "rint", "fix", "norm", "batch_take" and
 * "argmax_channel" have none, and keep a network from being bound for training, even behind
 * "BlockGrad".
 *
 * Optimizers. Their output is the new weight; give the weight's own array for it. The states behind
 * the gradient begin with 0, and each step writes them. `clip` limits a value to +-clip_gradient
 * if that is set, as `clip_weights` does with the weight.
 *
 *     sgd_update(weight, gradient)
 *       weight = (1 - lr * wd) * weight - lr * clip(rescale_grad * gradient)
 *
 *     sgd_mom_update(weight, gradient, step)
 *       step = momentum * step - lr * (clip(rescale_grad * gradient) + wd * weight)
 *       weight += step
 *
 * With the first, weights do not decay if lr * wd is below 3e-8: its factor is a float32, and 1.
 *
 * The others begin with g = clip(rescale_grad * gradient + wd * weight).
 *
 *     adam_update(weight, gradient, mean, square)
 *       mean = beta1 * mean + (1 - beta1) * g
 *       square = beta2 * square + (1 - beta2) * g * g
 *       weight -= lr * mean / (sqrt(square) + epsilon)
 *
 *     rmsprop_update(weight, gradient, square)
 *       square = gamma1 * square + (1 - gamma1) * g * g
 *       weight -= lr * g / (sqrt(square) + epsilon)
 *
 *     rmspropalex_update(weight, gradient, square, mean, step)
 *       square = gamma1 * square + (1 - gamma1) * g * g
 *       mean = gamma1 * mean + (1 - gamma1) * g
 *       step = gamma2 * step - lr * g / (sqrt(square - mean * mean) + epsilon)
 *       weight += step
 *
 * Adam leaves the correction of its bias to you: in step t, which counts from 1, multiply `lr` by
 * sqrt(1 - pow(beta2, t)) / (1 - pow(beta1, t)).
 *
 * Detection. Three layers find boxes in images:
 *
 *     anchors = _contrib_MultiBoxPrior(features)
 *     offsets, mask, targets = _contrib_MultiBoxTarget(anchors, labels, scores)
 *     found = _contrib_MultiBoxDetection(probabilities, offsets, anchors)
 *
 *     anchors  (1, anchors, 4)                 boxes: left, top, right, bottom, from 0 to 1
 *     labels   (images, boxes, 5)              rows of a class from 0 and a box, up to a row of -1
 *     scores   (images, 1 + classes, anchors)  the background is first, as in `probabilities`
 *     offsets  (images, 4 * anchors)           from anchors to boxes; to learn where `mask` is 1
 *     targets  (images, anchors)               labels for the scores; 0: background
 *     found    (images, anchors, 6)            rows of a class from 0, its score and a box; the
 *                                              class is -1 where there is none, also in between
 *
 * Each place has an anchor of each of the `sizes`, which are parts of width and height, and one of
 * the first size for each of the `ratios` (width by height) after the first. All anchors of a place
 * come before those of the next, so the channels of a convolution must become the last dimension.
 * For offsets it has 4 channels for each anchor of a place, for scores 1 + classes:
 *
 *     rows = transpose(convolution, axes=(0,2,3,1))
 *     offsets = Flatten(rows)
 *     scores = transpose(Reshape(rows, shape=(0,-1,1 + classes)), axes=(0,2,1))
 *     probabilities = SoftmaxOutput(scores, targets, multi_output=True, use_ignore=True,
 *                                   normalization=valid)
 *     loss = MakeLoss(smooth_l1(mask * (offsets - wanted), scalar=1), normalization=valid)
 *
 * Here `wanted` are the offsets from "_contrib_MultiBoxTarget". Without normalization=valid,
 * classes are learned much later than boxes.
 *
 * An image without boxes is ignored as a whole. To learn from it, give it a box outside: 0, 2, 2,
 * 2, 2, and set minimum_negative_samples if you set negative_mining_ratio.
 *
 * "_contrib_Proposal" takes one image. Each place has n anchors: for each of the `ratios` (height
 * by width) one of each of the `scales`, which count in `feature_stride` pixels.
 *
 *     boxes = _contrib_Proposal(probabilities, offsets, image)
 *
 *     probabilities  (1, 2 * n, height, width)  those of the background are first
 *     offsets        (1, 4 * n, height, width)  4 for each anchor: how far its centre moves, in
 *                                               widths and heights, and logarithms of their growth
 *     image          (1, 3)                     height, width and scale
 *     boxes          (rpn_post_nms_top_n, 5)    rows of 0 and corners in pixels, for "ROIPooling",
 *                                               repeated if there are fewer boxes
 */

/* ---- Array functions: an older and smaller set of operations on arrays ---- */

/*!
 * \brief Lists the array functions.
 * \param out_size Receives their number.
 * \param out_array Receives their handles; the list is valid for the life of the process.
 */
int QVListFunctions(uint32_t* out_size, QVFunctionHandle** out_array);

/*!
 * \brief Finds an array function.
 * \param name Its name.
 * \param out Receives the function, or null when there is none of that name, which is no failure.
 */
int QVGetFunction(const char* name, QVFunctionHandle* out);

/*!
 * \brief Describes an array function. The texts are valid for the life of the process.
 * \param fun The function.
 * \param name Receives its name.
 * \param description Receives its description.
 * \param num_args Receives the number of documented arguments.
 * \param arg_names Receives the arguments' names.
 * \param arg_type_infos Receives the arguments' types, with defaults.
 * \param arg_descriptions Receives the arguments' descriptions.
 * \param return_type Receives the type of the result; may be null.
 */
int QVFuncGetInfo(QVFunctionHandle fun, const char** name, const char** description,
                  uint32_t* num_args, const char*** arg_names, const char*** arg_type_infos,
                  const char*** arg_descriptions, const char** return_type);

/*!
 * \brief Tells what an array function expects when it is invoked.
 * \param fun The function.
 * \param num_use_vars Receives the number of arrays it reads.
 * \param num_scalars Receives the number of scalars.
 * \param num_mutate_vars Receives the number of arrays it writes.
 * \param type_mask Receives the sum of those that hold: 1 the documented arguments begin with the
 *                  arrays, 2 they begin with the scalars, 4 an array to write may come from
 *                  QVNDArrayCreateNone() and is then made.
 */
int QVFuncDescribe(QVFunctionHandle fun, uint32_t* num_use_vars, uint32_t* num_scalars,
                   uint32_t* num_mutate_vars, int* type_mask);

/*!
 * \brief Runs an array function.
 * \param fun The function; QVFuncDescribe() tells how long each list must be.
 * \param use_vars The arrays it reads.
 * \param scalar_args The scalars.
 * \param mutate_vars The arrays it writes.
 */
int QVFuncInvoke(QVFunctionHandle fun, const QVNDArrayHandle* use_vars, const float* scalar_args,
                 const QVNDArrayHandle* mutate_vars);

/*!
 * \brief Runs an array function like QVFuncInvoke(), with further parameters.
 * \param num_params Number of parameters.
 * \param param_keys Their names.
 * \param param_vals Their values, written as texts.
 */
int QVFuncInvokeEx(QVFunctionHandle fun, const QVNDArrayHandle* use_vars, const float* scalar_args,
                   const QVNDArrayHandle* mutate_vars, int num_params,
                   const char* const* param_keys, const char* const* param_vals);

/* ---- Operators and symbols ----
 *
 * Layers, such as "Convolution", are known once a function below has listed all operators or loaded
 * a graph. Call one at the start of a program, before other threads work with operators. */

/*!
 * \brief Lists the names of all operators, aliases included, in ascending order.
 * \param out_size Receives their number.
 * \param out_array Receives the names.
 */
int QVListAllOpNames(uint32_t* out_size, const char*** out_array);

/*!
 * \brief Lists all operators, each once.
 * \param out_size Receives their number.
 * \param out_array Receives their handles.
 */
int QVSymbolListAtomicSymbolCreators(uint32_t* out_size, QVOperatorHandle** out_array);

/*!
 * \brief Tells an operator's name.
 * \param creator The operator.
 * \param name Receives the name, valid for the life of the process.
 */
int QVSymbolGetAtomicSymbolName(QVOperatorHandle creator, const char** name);

/*!
 * \brief Describes an operator. The texts are valid for the life of the process, the lists as
 *        usual.
 * \param creator The operator.
 * \param name Receives its name.
 * \param description Receives its description.
 * \param num_args Receives the number of documented arguments: inputs first, then parameters.
 * \param arg_names Receives the arguments' names.
 * \param arg_type_infos Receives the arguments' types, with defaults.
 * \param arg_descriptions Receives the arguments' descriptions.
 * \param key_var_num_args Receives the name of the parameter that holds the number of inputs, or ""
 *                         when the operator has a fixed number.
 * \param return_type Receives null; may be null.
 */
int QVSymbolGetAtomicSymbolInfo(QVOperatorHandle creator, const char** name,
                                const char** description, uint32_t* num_args,
                                const char*** arg_names, const char*** arg_type_infos,
                                const char*** arg_descriptions, const char** key_var_num_args,
                                const char** return_type);

/*!
 * \brief Makes a symbol of one operator, whose inputs QVSymbolCompose() then connects.
 * \param creator The operator.
 * \param num_param Number of parameters.
 * \param keys Their names. The first of equal names counts. "ctx_group", "lr_mult", "wd_mult",
 *             "force_mirroring" and "mirror_stage" are no parameters but attributes of the symbol,
 *             as QVSymbolSetAttr() sets them.
 * \param vals Their values, written as texts.
 * \param out Receives the symbol.
 */
int QVSymbolCreateAtomicSymbol(QVOperatorHandle creator, uint32_t num_param,
                               const char* const* keys, const char* const* vals,
                               QVSymbolHandle* out);

/*!
 * \brief Makes a variable: an input, a weight or a state, whose array is given when the symbol is
 *        bound. Layers share a weight if they are given the same variable.
 * \param name Its name. Variables of equal names are still different ones.
 * \param out Receives the symbol.
 */
int QVSymbolCreateVariable(const char* name, QVSymbolHandle* out);

/*!
 * \brief Makes one symbol that has the outputs of several.
 * \param num_symbols Number of symbols.
 * \param symbols The symbols, whose outputs follow each other in this order.
 * \param out Receives the symbol.
 */
int QVSymbolCreateGroup(uint32_t num_symbols, const QVSymbolHandle* symbols, QVSymbolHandle* out);

/*!
 * \brief Connects the inputs of a symbol, in place.
 * \param symbol The symbol. Inputs of an operator that are left open become variables, named after
 *               the operator and the input ("fc1_weight").
 * \param name The name to give to the operator, one of its own: without any, the weights of all
 *             layers are called "weight". Null takes away the one it had.
 * \param num_args Number of symbols to connect.
 * \param keys Names of the inputs they go to, or null to connect them in order. An input that is
 *             documented as "src" has the name "data", "anchors" is "anchor", and "cls_score" is
 *             "cls_prob". Once the inputs are connected, these are names of variables to replace.
 * \param args The symbols to connect.
 */
int QVSymbolCompose(QVSymbolHandle symbol, const char* name, uint32_t num_args,
                    const char* const* keys, const QVSymbolHandle* args);

/*!
 * \brief Copies a symbol with everything it is made of. All other functions that derive one symbol
 *        from another share what it is made of.
 * \param symbol The symbol to copy.
 * \param out Receives the copy.
 */
int QVSymbolCopy(QVSymbolHandle symbol, QVSymbolHandle* out);

/*! \brief Frees a symbol; symbols and executors made from it live on. */
int QVSymbolFree(QVSymbolHandle symbol);

/*!
 * \brief Describes a symbol for people.
 * \param symbol The symbol.
 * \param out_str Receives the description.
 */
int QVSymbolPrint(QVSymbolHandle symbol, const char** out_str);

/*!
 * \brief Tells the name of the operator or variable behind a symbol.
 * \param symbol The symbol.
 * \param out Receives the name, or null when the symbol's outputs come from several operators.
 * \param success Receives 1 if there is a name, else 0.
 */
int QVSymbolGetName(QVSymbolHandle symbol, const char** out, int* success);

/*!
 * \brief Lists the variables that need an array when the symbol is bound, inputs and weights alike.
 * \param symbol The symbol.
 * \param out_size Receives their number.
 * \param out_str_array Receives their names, in the order in which arrays are bound.
 */
int QVSymbolListArguments(QVSymbolHandle symbol, uint32_t* out_size, const char*** out_str_array);

/*!
 * \brief Lists the auxiliary states: variables that operators update themselves, such as the moving
 *        averages that BatchNorm updates in the backward pass.
 * \param symbol The symbol.
 * \param out_size Receives their number.
 * \param out_str_array Receives their names, in the order in which arrays are bound.
 */
int QVSymbolListAuxiliaryStates(QVSymbolHandle symbol, uint32_t* out_size,
                                const char*** out_str_array);

/*!
 * \brief Lists the outputs.
 * \param symbol The symbol.
 * \param out_size Receives their number.
 * \param out_str_array Receives their names.
 */
int QVSymbolListOutputs(QVSymbolHandle symbol, uint32_t* out_size, const char*** out_str_array);

/*!
 * \brief Takes one output of a symbol.
 * \param symbol The symbol.
 * \param index Number of the output.
 * \param out Receives a symbol with that output alone.
 */
int QVSymbolGetOutput(QVSymbolHandle symbol, uint32_t index, QVSymbolHandle* out);

/*!
 * \brief Takes every value inside a symbol.
 * \param symbol The symbol.
 * \param out Receives a symbol whose outputs are all variables and all outputs of all operators.
 */
int QVSymbolGetInternals(QVSymbolHandle symbol, QVSymbolHandle* out);

/*!
 * \brief Takes the inputs of a symbol's last operators.
 * \param symbol The symbol.
 * \param out Receives a symbol whose outputs are those inputs.
 */
int QVSymbolGetChildren(QVSymbolHandle symbol, QVSymbolHandle* out);

/*! \brief Always fails: gradients are computed by executors. */
int QVSymbolGrad(void);

/*!
 * \brief Sets an attribute of the operator or variable behind a symbol.
 *
 * Set before QVSymbolCompose(), it also goes to the variables that this makes; later, to the layer
 * alone. "lr_mult" and "wd_mult" are notes for the program that updates the weights.
 *
 * A layer keeps working with the parameters it was made with: to set one here changes only what is
 * saved. Nothing can change how many inputs or outputs the operator has.
 *
 * Name notes of your own like "__note__". A saved graph in which a layer has another attribute that
 * is none of its parameters cannot be loaded.
 * \param symbol A symbol whose outputs all come from one operator.
 * \param key Name of the attribute. "name" renames the operator. "ctx_group" (see
 *            QVExecutorBindX()), "lr_mult", "wd_mult", "force_mirroring" and "mirror_stage" are
 *            stored between double underscores ("__lr_mult__") and found under both names.
 * \param value The new value.
 */
int QVSymbolSetAttr(QVSymbolHandle symbol, const char* key, const char* value);

/*!
 * \brief Reads an attribute of the operator or variable behind a symbol.
 * \param symbol The symbol.
 * \param key Name of the attribute.
 * \param out Receives the value, or null if there is none.
 * \param success Receives 1 if there is one, else 0.
 */
int QVSymbolGetAttr(QVSymbolHandle symbol, const char* key, const char** out, int* success);

/*!
 * \brief Lists the attributes of everything a symbol is made of.
 * \param symbol The symbol.
 * \param out_size Receives the number of attributes.
 * \param out Receives twice as many texts: each attribute's key and value. A key is the operator's
 *            or variable's name, "$" and the attribute's name.
 */
int QVSymbolListAttr(QVSymbolHandle symbol, uint32_t* out_size, const char*** out);

/*!
 * \brief Lists the attributes of the operator or variable behind a symbol.
 * \param symbol The symbol.
 * \param out_size Receives the number of attributes.
 * \param out Receives twice as many texts: each attribute's name and value.
 */
int QVSymbolListAttrShallow(QVSymbolHandle symbol, uint32_t* out_size, const char*** out);

/*!
 * \brief Writes a symbol as JSON.
 * \param symbol The symbol.
 * \param out_json Receives the text.
 */
int QVSymbolSaveToJSON(QVSymbolHandle symbol, const char** out_json);

/*!
 * \brief Writes a symbol as JSON to a file.
 * \param symbol The symbol.
 * \param fname Path of the file, which is replaced as QVNDArraySave() does it.
 */
int QVSymbolSaveToFile(QVSymbolHandle symbol, const char* fname);

/*
 * The text of a graph, for programs that convert networks:
 *
 *     {"nodes": [{"op": "null", "name": "data", "attr": {"__shape__": "(8,5)"}, "inputs": []},
 *                {"op": "null", "name": "fc_weight", "inputs": []},
 *                {"op": "null", "name": "fc_bias", "inputs": []},
 *                {"op": "FullyConnected", "name": "fc", "attr": {"num_hidden": "3"},
 *                 "inputs": [[0, 0], [1, 0], [2, 0]]}],
 *      "arg_nodes": [0, 1, 2],
 *      "heads": [[3, 0]],
 *      "attrs": {"quorvel_version": ["int", 905]}}
 *
 * The operator "null" is a variable; `arg_nodes` lists these. An input is the number of a node and
 * of its output, and so is an output of the graph in `heads`. States, such as the averages of
 * "BatchNorm", follow the other inputs. All values in `attr` are texts. A variable may have a
 * "__shape__" and, as the number of an element type, a "__dtype__". Without "quorvel_version" a
 * graph counts as one of the oldest, and is upgraded. What else a saved text holds may be left out.
 */

/*!
 * \brief Reads a symbol from JSON text, also of older versions. The types of its "Custom" operators
 *        must be registered.
 * \param json The text.
 * \param out Receives the symbol.
 */
int QVSymbolCreateFromJSON(const char* json, QVSymbolHandle* out);

/*!
 * \brief Reads a symbol like QVSymbolCreateFromJSON(), from a file.
 * \param fname Path of the file.
 * \param out Receives the symbol.
 */
int QVSymbolCreateFromFile(const char* fname, QVSymbolHandle* out);

/*!
 * \brief Works out the shapes of everything that enters or leaves a symbol.
 *
 * A result that stays unknown is a shape without dimensions, or has a dimension 0; this is no
 * failure. Shapes that contradict each other are one. Give the shapes of initial states, too.
 * \param sym The symbol.
 * \param num_args Number of known shapes.
 * \param keys Names of the variables they belong to, or null if they belong to the first arguments
 *             in the order of QVSymbolListArguments().
 * \param arg_ind_ptr `num_args` + 1 offsets into `arg_shape_data`, beginning with 0: the dimensions
 *                    of shape i stand from offset i up to offset i + 1.
 * \param arg_shape_data The dimensions of all known shapes, one after the other.
 * \param in_shape_size Receives the number of arguments.
 * \param in_shape_ndim Receives the number of dimensions of each argument.
 * \param in_shape_data Receives the dimensions of each argument.
 * \param out_shape_size Receives the number of outputs.
 * \param out_shape_ndim Receives the number of dimensions of each output.
 * \param out_shape_data Receives the dimensions of each output.
 * \param aux_shape_size Receives the number of auxiliary states.
 * \param aux_shape_ndim Receives the number of dimensions of each auxiliary state.
 * \param aux_shape_data Receives the dimensions of each auxiliary state.
 * \param complete Receives 1 if every shape is known, else 0.
 */
int QVSymbolInferShape(QVSymbolHandle sym, uint32_t num_args, const char* const* keys,
                       const uint32_t* arg_ind_ptr, const uint32_t* arg_shape_data,
                       uint32_t* in_shape_size, const uint32_t** in_shape_ndim,
                       const uint32_t*** in_shape_data, uint32_t* out_shape_size,
                       const uint32_t** out_shape_ndim, const uint32_t*** out_shape_data,
                       uint32_t* aux_shape_size, const uint32_t** aux_shape_ndim,
                       const uint32_t*** aux_shape_data, int* complete);

/*!
 * \brief Works out shapes like QVSymbolInferShape(), for callers that expect some to stay unknown.
 * \param complete Always receives 1.
 */
int QVSymbolInferShapePartial(QVSymbolHandle sym, uint32_t num_args, const char* const* keys,
                              const uint32_t* arg_ind_ptr, const uint32_t* arg_shape_data,
                              uint32_t* in_shape_size, const uint32_t** in_shape_ndim,
                              const uint32_t*** in_shape_data, uint32_t* out_shape_size,
                              const uint32_t** out_shape_ndim, const uint32_t*** out_shape_data,
                              uint32_t* aux_shape_size, const uint32_t** aux_shape_ndim,
                              const uint32_t*** aux_shape_data, int* complete);

/*!
 * \brief Works out the element types of everything that enters or leaves a symbol. Most layers fail
 *        if the type of their data does not follow from the known ones.
 * \param sym The symbol.
 * \param num_args Number of known types.
 * \param keys Names of the variables they belong to, or null if they belong to the first arguments
 *             in the order of QVSymbolListArguments().
 * \param arg_type_data The known types.
 * \param in_type_size Receives the number of arguments.
 * \param in_type_data Receives their types; -1 for one that stays unknown.
 * \param out_type_size Receives the number of outputs.
 * \param out_type_data Receives their types.
 * \param aux_type_size Receives the number of auxiliary states.
 * \param aux_type_data Receives their types.
 * \param complete Receives 1 if every type is known, else 0.
 */
int QVSymbolInferType(QVSymbolHandle sym, uint32_t num_args, const char* const* keys,
                      const int* arg_type_data, uint32_t* in_type_size, const int** in_type_data,
                      uint32_t* out_type_size, const int** out_type_data, uint32_t* aux_type_size,
                      const int** aux_type_data, int* complete);

/* ---- Executors ---- */

/*!
 * \brief Called for each value that an executor computes, on the thread that runs it.
 * \param name Name of the value: operator, "_" and output, or the output's number if the operator
 *             is no layer. Valid during the call.
 * \param array A new array that shows the value once it is computed; free it. Other values take its
 *              place later, so read it, or queue what reads it, before you return.
 * \param callback_data What was given to QVExecutorSetMonitorCallback().
 */
typedef void (*QVExecutorMonitorCallback)(const char* name, QVNDArrayHandle array,
                                          void* callback_data);

/*!
 * \brief Binds a symbol to the arrays it works on, ready to run.
 *
 * The executor keeps using the memory of these arrays, so new input is copied into them; their
 * handles, and the symbol, may be freed.
 *
 * Nothing fills them for you. Before training, give weights small random values and biases 0; in a
 * BatchNorm, gamma and the variance begin with 1, beta and the mean with 0.
 * \param symbol The symbol.
 * \param device_type QV_CPU.
 * \param device_id Number of the device; a negative one counts as 0. Executors take turns on one
 *                  device, and compute side by side on several.
 * \param arg_count Number of arguments.
 * \param arg_arrays Their arrays, in the order of QVSymbolListArguments().
 * \param grad_arrays A list of the arrays that receive the arguments' gradients, of the arguments'
 *                    shapes and types, with null where none is wanted. One that stands here twice
 *                    needs QV_GRAD_ADD, or it keeps one of its gradients.
 * \param grad_requests QV_GRAD_NULL, QV_GRAD_WRITE or QV_GRAD_ADD for each argument; not read where
 *                      the gradient array is null. If no gradient is wanted, no backward pass is
 *                      prepared.
 * \param aux_count Number of auxiliary states.
 * \param aux_arrays Their arrays, in the order of QVSymbolListAuxiliaryStates(). Executors that
 *                   share them take turns.
 * \param out_executor Receives the executor.
 */
int QVExecutorBind(QVSymbolHandle symbol, int device_type, int device_id, uint32_t arg_count,
                   const QVNDArrayHandle* arg_arrays, const QVNDArrayHandle* grad_arrays,
                   const uint32_t* grad_requests, uint32_t aux_count,
                   const QVNDArrayHandle* aux_arrays, QVExecutorHandle* out_executor);

/*!
 * \brief Binds like QVExecutorBind(), with groups of operators on devices of their own.
 * \param group_count Number of groups.
 * \param group_names Their names, which operators carry as the attribute "ctx_group".
 * \param group_device_types The groups' device types.
 * \param group_device_ids The groups' device numbers.
 */
int QVExecutorBindX(QVSymbolHandle symbol, int device_type, int device_id, uint32_t group_count,
                    const char* const* group_names, const int* group_device_types,
                    const int* group_device_ids, uint32_t arg_count,
                    const QVNDArrayHandle* arg_arrays, const QVNDArrayHandle* grad_arrays,
                    const uint32_t* grad_requests, uint32_t aux_count,
                    const QVNDArrayHandle* aux_arrays, QVExecutorHandle* out_executor);

/*!
 * \brief Binds like QVExecutorBindX(), with memory shared between executors.
 * \param shared_executor An executor whose memory for values in between, outputs included, the new
 *                        one uses as well; may be null. Bind the one that needs most first. Run one
 *                        at a time: a forward pass of one spoils what the other has left for its
 *                        backward pass.
 */
int QVExecutorBindEX(QVSymbolHandle symbol, int device_type, int device_id, uint32_t group_count,
                     const char* const* group_names, const int* group_device_types,
                     const int* group_device_ids, uint32_t arg_count,
                     const QVNDArrayHandle* arg_arrays, const QVNDArrayHandle* grad_arrays,
                     const uint32_t* grad_requests, uint32_t aux_count,
                     const QVNDArrayHandle* aux_arrays, QVExecutorHandle shared_executor,
                     QVExecutorHandle* out_executor);

/*! \brief Frees an executor; arrays taken from it stay valid. */
int QVExecutorFree(QVExecutorHandle executor);

/*!
 * \brief Computes the outputs.
 * \param executor The executor.
 * \param is_train Not 0 when training: operators such as Dropout and BatchNorm then behave
 *                 differently.
 */
int QVExecutorForward(QVExecutorHandle executor, int is_train);

/*!
 * \brief Computes the gradients of what the latest QVExecutorForward() has computed. If that was
 *        not told to train, the moving averages of layers are constants and stay as they are.
 *        Call it once for each forward pass, since it uses up what that has left for it, and before
 *        you refill the arguments, which it reads again.
 * \param executor The executor.
 * \param head_count Number of head gradients; 0 if every output is a loss or a "BlockGrad".
 * \param head_grads The gradients with respect to the outputs, in order. An output that is a loss
 *                   needs none: give it an array made by QVNDArrayCreateNone().
 */
int QVExecutorBackward(QVExecutorHandle executor, uint32_t head_count,
                       const QVNDArrayHandle* head_grads);

/*!
 * \brief Gives the output arrays. They show the result of every later run too, so one call is
 *        enough; before the first run their values are undefined. A backward pass leaves them as
 *        they are.
 * \param executor The executor.
 * \param out_count Receives their number.
 * \param out_arrays Receives the arrays, which are new handles at each call.
 */
int QVExecutorOutputs(QVExecutorHandle executor, uint32_t* out_count, QVNDArrayHandle** out_arrays);

/*!
 * \brief Describes an executor for people: its operators and the memory it uses.
 * \param executor The executor.
 * \param out_text Receives the description.
 */
int QVExecutorPrint(QVExecutorHandle executor, const char** out_text);

/*!
 * \brief Has every value reported that the executor computes from now on. This makes runs slower.
 * \param executor The executor.
 * \param callback Called during QVExecutorForward() and QVExecutorBackward(); replaces an earlier
 *                 one.
 * \param callback_data Handed to the callback; may be null.
 */
int QVExecutorSetMonitorCallback(QVExecutorHandle executor, QVExecutorMonitorCallback callback,
                                 void* callback_data);

/* ---- Data iterators ----
 *
 * An iterator reads files and makes batches of them, on threads of its own and ahead of their use.
 * There are four kinds:
 *
 *   CSVIter               rows of numbers in text files, read as float32 for any "dtype"; what
 *                         follows a number is ignored, anything else is 0, a heading or "nan" too
 *   MNISTIter             the two files of handwritten digits, as far as they fill batches, with
 *                         pixels from 0 to below 1
 *   ImageRecordIter       images in a record file: decoded, augmented, less a mean, as float32
 *   ImageRecordUInt8Iter  the same as bytes, and so without mean, scale and mirror
 *
 * All but MNISTIter take several files with ";" between them, or a folder, whose files they read in
 * the order of their names. What is added later is not seen, and a missing file is skipped if there
 * are others. Their paths cannot contain "#" or "?", which begin other settings.
 *
 * Images come as (batch, channels, height, width), red first. Larger ones than "data_shape" are cut
 * to their middle. Labels stay as they are, whatever is cut, mirrored or rotated. Contrast and
 * illumination change only where a mean is subtracted.
 *
 * Their file is written with QVRecordIOWriterWriteRecord(), one record for each image, with numbers
 * in little-endian order:
 *
 *   uint32   n, the number of labels if there are several, else 0
 *   float    the label, if n is 0
 *   uint64   the id of the image
 *   uint64   anything
 *   float    n labels
 *   ...      the bytes of a JPEG or PNG file
 *
 * All have as many labels as "label_width" says: fill up with -1 if an image has fewer boxes.
 *
 * The text file that the parameter "path_imglist" names replaces these labels. It has a line for
 * each image, with its id and its labels.
 *
 * "shuffle" mixes only what is within some 16 MB of the file, so write the classes mixed. With
 * "shuffle_chunk_size", pieces of so many MB come in a random order, too, and nothing is mixed
 * across their ends. "preprocess_threads" counts up to one less than half of the cores; with 1, the
 * random changes to images are the same on every machine. An iterator that is made anew for each
 * pass needs another "seed" each time, and another "shuffle_chunk_seed". */

/*!
 * \brief Lists the kinds of data iterators.
 * \param out_size Receives their number.
 * \param out_array Receives their handles; the list is valid for the life of the process.
 */
int QVListDataIters(uint32_t* out_size, QVDataIterCreator** out_array);

/*!
 * \brief Describes a kind of data iterator. The texts are valid for the life of the process.
 * \param creator The kind.
 * \param name Receives its name.
 * \param description Receives its description.
 * \param num_args Receives the number of its parameters.
 * \param arg_names Receives the parameters' names.
 * \param arg_type_infos Receives the parameters' types, with defaults.
 * \param arg_descriptions Receives the parameters' descriptions.
 */
int QVDataIterGetIterInfo(QVDataIterCreator creator, const char** name, const char** description,
                          uint32_t* num_args, const char*** arg_names, const char*** arg_type_infos,
                          const char*** arg_descriptions);

/*!
 * \brief Makes a data iterator. No batch is current until QVDataIterNext() is called.
 *
 * ImageRecordIter first reads all images if the file that "mean_img" names is still to be made. The
 * mean is that of images already multiplied by "scale", but is subtracted before that: have it made
 * by an iterator with a scale of 1. Only CSVIter has "dtype" for its labels, too.
 * \param creator The kind of iterator.
 * \param num_param Number of parameters.
 * \param keys Their names; those that the iterator does not know are ignored, and logged.
 * \param vals Their values, written as texts.
 * \param out Receives the iterator.
 */
int QVDataIterCreateIter(QVDataIterCreator creator, uint32_t num_param, const char* const* keys,
                         const char* const* vals, QVDataIterHandle* out);

/*! \brief Frees a data iterator, at any point of a pass. The arrays that it gave stay valid. */
int QVDataIterFree(QVDataIterHandle iter);

/*!
 * \brief Starts a new pass, also after a failure, unless this one is still to begin. Shuffled
 * records take a new order, MNISTIter keeps the one that it began with.
 *
 * If the last batch was filled up from the start of the data, the new pass leaves those instances
 * out, and a second call starts one with all. With a "round_batch" of 0 every pass has them all.
 *
 * A new pass before the end of the last one begins wherever the threads that read ahead have got to
 * in their random numbers: its order and its changes to images depend on timing, whatever the seed.
 */
int QVDataIterBeforeFirst(QVDataIterHandle iter);

/*!
 * \brief Goes on to the next batch, after waiting for queued work on the old one that it replaces.
 *
 * A bad row or record fails the call for the batch that it belongs to, and every later one of this
 * pass. The batches before it arrive as usual. A JPEG file that is cut is not bad: it shows what it
 * has, with a warning.
 * \param iter The iterator.
 * \param out Receives 1, or 0 when there are no more batches.
 */
int QVDataIterNext(QVDataIterHandle iter, int* out);

/*!
 * \brief Gives the data of the current batch.
 * \param iter The iterator.
 * \param out Receives a new array. Its memory is filled anew once the iterator has gone on by
 *            "prefetch_buffer" batches, so copy what you keep.
 */
int QVDataIterGetData(QVDataIterHandle iter, QVNDArrayHandle* out);

/*!
 * \brief Gives the labels of the current batch.
 * \param iter The iterator.
 * \param out Receives a new array, one-dimensional if there is one label for each instance. Its
 *            memory is filled anew like that of the data.
 */
int QVDataIterGetLabel(QVDataIterHandle iter, QVNDArrayHandle* out);

/*!
 * \brief Gives the positions that the current batch's instances have in the data; of records, the
 *        low 32 bits of their ids. MNISTIter gives zeros.
 * \param iter The iterator.
 * \param out_index Receives the positions, valid until the iterator moves on.
 * \param out_size Receives their number.
 */
int QVDataIterGetIndex(QVDataIterHandle iter, const uint64_t** out_index, uint64_t* out_size);

/*!
 * \brief Tells how many instances at the end of the current batch only fill it up. To test on each
 *        instance once, set "round_batch" to 0 and skip these.
 * \param iter The iterator.
 * \param pad Receives their number.
 */
int QVDataIterGetPadNum(QVDataIterHandle iter, int* pad);

/* ---- Key-value store ----
 *
 * A store holds an array for each key. Training pushes the gradients that several executors have
 * found for a weight, and pulls the new weight into all of them:
 *
 *     QVKVStoreCreate("local", &store);
 *     QVKVStoreInit(store, 1, &key, &weight);
 *     QVKVStoreSetUpdater(store, descend, &rate);
 *     ...
 *     int keys[] = {key, key};
 *     QVKVStorePush(store, 2, keys, gradients, 0);
 *     QVKVStorePull(store, 2, keys, weights, 0);
 *
 * Sums and copies run in the background, in order with all other work on their arrays. A call takes
 * its keys one after the other, from the least on. What it has done before a failure stays done. */

/*!
 * \brief Decides what a push does to a stored value. It has no way to fail that: keep an error
 *        until QVKVStorePush() has returned.
 * \param key The key.
 * \param received A new array with the sum of the pushed values; free it. The next push of the key
 *                 may overwrite it, and the sum of a single value is that value's own memory.
 * \param stored A new array that shares the stored value; change it in place and free it.
 * \param data What was given to QVKVStoreSetUpdater().
 */
typedef void (*QVKVStoreUpdater)(int key, QVNDArrayHandle received, QVNDArrayHandle stored,
                                 void* data);

/*!
 * \brief Receives the commands that are sent to a server of a distributed store.
 * \param head Number of the command.
 * \param body Text of the command.
 * \param data What was given to QVKVStoreRunServer().
 */
typedef void (*QVKVStoreServerController)(int head, const char* body, void* data);

/*!
 * \brief Makes a store that adds up arrays by key.
 * \param type "local", or any text with "device" in it to spread the sums over the arrays' devices.
 *             Case does not matter. This build has no distributed stores ("dist").
 * \param out Receives the store.
 */
int QVKVStoreCreate(const char* type, QVKVStoreHandle* out);

/*! \brief Frees a store. Pushes and pulls that are under way go on to their end. */
int QVKVStoreFree(QVKVStoreHandle store);

/*!
 * \brief Gives keys their first values.
 * \param store The store.
 * \param num Number of keys.
 * \param keys The keys, each new to the store.
 * \param vals The values, which are copied.
 */
int QVKVStoreInit(QVKVStoreHandle store, uint32_t num, const int* keys,
                  const QVNDArrayHandle* vals);

/*!
 * \brief Adds up the values given for each key and stores the sum, or hands it to the updater.
 *
 * The sum is float64 or int32 if all values of the key are, and float32 otherwise. Several values
 * must have the shape that their key began with. A single one is not copied: without an
 * updater, pulls show later changes to it. An updater needs keys that have a value; without one, a
 * push may bring new keys. A refused push leaves its key as it was.
 * \param store The store.
 * \param num Number of values.
 * \param keys The key of each value; a key may stand here several times.
 * \param vals The values.
 * \param priority A "local" store begins with the sums of the highest.
 */
int QVKVStorePush(QVKVStoreHandle store, uint32_t num, const int* keys, const QVNDArrayHandle* vals,
                  int priority);

/*!
 * \brief Copies stored values out.
 * \param store The store.
 * \param num Number of arrays to fill.
 * \param keys The key of each array; a key may stand here several times.
 * \param vals The arrays to fill, each of the shape of its value and of any element type.
 * \param priority Has no effect.
 */
int QVKVStorePull(QVKVStoreHandle store, uint32_t num, const int* keys, const QVNDArrayHandle* vals,
                  int priority);

/*!
 * \brief Has a function of yours decide what pushes do.
 * \param store The store.
 * \param updater Called by QVKVStorePush() in its own thread, once for each key. It replaces an
 *                earlier one.
 * \param data Handed to the updater; may be null.
 */
int QVKVStoreSetUpdater(QVKVStoreHandle store, QVKVStoreUpdater updater, void* data);

/*!
 * \brief Tells a store's type.
 * \param store The store.
 * \param type Receives the type in lower case, valid as long as the store.
 */
int QVKVStoreGetType(QVKVStoreHandle store, const char** type);

/*!
 * \brief Tells which of the processes that share the store this one is.
 * \param store The store.
 * \param rank Receives 0 in this build.
 */
int QVKVStoreGetRank(QVKVStoreHandle store, int* rank);

/*!
 * \brief Tells how many processes share the store.
 * \param store The store.
 * \param size Receives 1 in this build.
 */
int QVKVStoreGetGroupSize(QVKVStoreHandle store, int* size);

/*!
 * \brief Tells how many nodes of a distributed store have stopped answering.
 * \param store The store.
 * \param node_id The nodes to ask about.
 * \param number Receives 0 in this build.
 * \param timeout_sec Seconds without an answer that count as dead.
 */
int QVKVStoreGetNumDeadNode(QVKVStoreHandle store, int node_id, int* number, int timeout_sec);

/*! \brief Waits for all processes that share the store; returns at once in this build. */
int QVKVStoreBarrier(QVKVStoreHandle store);

/*!
 * \brief Sends a command to the servers of a distributed store; does nothing in this build.
 * \param store The store.
 * \param cmd_id Number of the command.
 * \param cmd_body Text of the command.
 */
int QVKVStoreSendCommmandToServers(QVKVStoreHandle store, int cmd_id, const char* cmd_body);

/*!
 * \brief Runs a server of a distributed store; returns at once in this build.
 * \param store The store.
 * \param controller Would receive the commands.
 * \param data Handed to the controller; may be null.
 */
int QVKVStoreRunServer(QVKVStoreHandle store, QVKVStoreServerController controller, void* data);

/*!
 * \brief Always fails: this build has no distributed stores.
 * \param store The store.
 * \param barrier_before_exit Not read.
 */
int QVKVStoreSetBarrierBeforeExit(QVKVStoreHandle store, int barrier_before_exit);

/*!
 * \brief Tells whether this process is a worker.
 * \param ret Receives 1.
 */
int QVKVStoreIsWorkerNode(int* ret);

/*!
 * \brief Tells whether this process is a server of a distributed store.
 * \param ret Receives 0 in this build.
 */
int QVKVStoreIsServerNode(int* ret);

/*!
 * \brief Tells whether this process is the scheduler of a distributed store.
 * \param ret Receives 0 in this build.
 */
int QVKVStoreIsSchedulerNode(int* ret);

/*!
 * \brief Always fails: this build has no distributed stores.
 * \param num_vars Number of settings.
 * \param keys Their names.
 * \param vals Their values.
 */
int QVInitPSEnv(uint32_t num_vars, const char* const* keys, const char* const* vals);

/* ---- Record files: any number of byte strings in one file ----
 *
 * A record is in the file as soon as it is written, however the program ends. Forked processes may
 * write to one file, each record whole, and each reads on from where its parent was. */

/*!
 * \brief Opens a record file for writing.
 * \param uri Path of the file, which is emptied.
 * \param out Receives the file.
 */
int QVRecordIOWriterCreate(const char* uri, QVRecordIOHandle* out);

/*!
 * \brief Closes a file opened for writing and frees its handle, in any case.
 * \return -1 if the file is incomplete, for example because the disk is full.
 */
int QVRecordIOWriterFree(QVRecordIOHandle writer);

/*!
 * \brief Appends a record.
 * \param writer A file opened for writing.
 * \param buf The bytes of the record.
 * \param size Their number, below 2^29.
 */
int QVRecordIOWriterWriteRecord(QVRecordIOHandle writer, const char* buf, size_t size);

/*!
 * \brief Tells where the next record will begin, for QVRecordIOReaderSeek().
 * \param writer A file opened for writing.
 * \param pos Receives the position in bytes.
 */
int QVRecordIOWriterTell(QVRecordIOHandle writer, size_t* pos);

/*!
 * \brief Opens a record file for reading.
 * \param uri Path of the file.
 * \param out Receives the file.
 */
int QVRecordIOReaderCreate(const char* uri, QVRecordIOHandle* out);

/*! \brief Closes a file opened for reading and frees its handle. */
int QVRecordIOReaderFree(QVRecordIOHandle reader);

/*!
 * \brief Reads the next record.
 * \param reader A file opened for reading.
 * \param buf Receives the bytes of the record, valid until the next read from this file, or null
 *            when there are no more records.
 * \param size Receives the number of bytes, which may be 0.
 */
int QVRecordIOReaderReadRecord(QVRecordIOHandle reader, const char** buf, size_t* size);

/*!
 * \brief Goes to a record. Once the end has been read, a file stays there: open it anew to read it
 *        again.
 * \param reader A file opened for reading.
 * \param pos A position that QVRecordIOWriterTell() gave.
 */
int QVRecordIOReaderSeek(QVRecordIOHandle reader, size_t pos);

/* ---- Operators of your own ----
 *
 * Three layers take their whole behaviour from a table of callbacks. They are found, invoked,
 * composed and bound like any other, and all their arrays are float32. "Custom" is the one to
 * choose.
 *
 *     operator    table              computes on       runs on                 may wait
 *     "Custom"    CustomOpPropInfo   arrays            a thread of its own     yes
 *     "_NDArray"  NDArrayOpInfo      arrays            a thread of the engine  no
 *     "_Native"   NativeOpInfo       copies in memory  a thread of the engine  no
 *
 * Tables. Each function gets the pointer of its name as `state`: `forward` gets `p_forward`. One
 * that returns false, or is null when it is needed, fails the call that led to it; a pass that
 * fails is failed work, as described at the top. Let nothing out that your language throws: return
 * false. A list that a function hands out stays yours. It is copied as soon as the function has
 * returned, so it must not lie on that function's stack. What a function is given is valid during
 * the call, except for the handles of arrays.
 *
 * Names. `list_arguments`, `list_outputs` and `list_auxiliary_states` store a list of texts that
 * ends with a null pointer; to store nothing is to name none. They are asked when an operator is
 * created, loaded or invoked.
 *
 * Shapes. `infer_shape` gets `num_tensors` shapes: the arguments, the outputs, then the auxiliary
 * states. Shape i is `ndims[i]` numbers at `shapes[i]`. One without dimensions is unknown, and so
 * is a dimension 0. Only arguments come known, and any of them may be unknown yet. For each shape
 * that follows, store a count and a pointer: to numbers of your own, or the pointer of another
 * shape. An argument that contradicts your answer is an error of the caller.
 *
 * Dependencies. `declare_backward_dependency` gets a number for the gradient of each output, for
 * each argument and for each output. It stores a list of those that `backward` reads; the fewer,
 * the less memory a network needs. A loss leaves out the gradients of its outputs. In place of what
 * was left out, `backward` gets an array without memory, whose element type is -1.
 *
 * Passes. `forward` and `backward` get `size` arrays with a tag for each, group after group, and
 * within a group in the order of the names:
 *
 *     forward    inputs, outputs, auxiliary states
 *     backward   inputs, outputs, gradients of inputs, auxiliary states, gradients of outputs
 *
 * `forward` writes the outputs and `backward` the gradients of the inputs; both may change the
 * auxiliary states, and nothing else. A result holds no defined values until it is stored. No pass
 * runs for outputs that are all without elements, and an empty input for others is refused.
 *
 * Arrays. With "Custom" and "_NDArray" each array is a new handle, which you free with
 * QVNDArrayFree(), during the call or later, even if you fail. You may queue work on the arrays and
 * return: the pass ends when that is done, and fails if it could not write them. The memory is lent
 * for the pass alone, so copy what you keep, and queue nothing on it after you have returned.
 *
 * Waiting. Whatever is computed from the results of a pass waits for the pass, so neither a
 * callback nor the work that it queues may depend on it. For the same reason QVNDArrayWaitAll()
 * fails in a callback. Otherwise the passes of "Custom" may call any function. Those of the other
 * two hold up the thread that would do the work, and so must not wait for any: no
 * QVNDArrayWaitToRead(), QVNDArrayWaitToWrite(), QVDataIterNext(), synchronous copy or saving. Nor
 * must a `del`. During calls that wait, give up your language's lock: callbacks need it.
 *
 * Threads. What describes an operator is called by the thread that creates, infers, binds or
 * invokes it. Passes run on threads of the library, those of dozens of operators at the same time,
 * and of more while these wait; with QUORVEL_ENGINE_TYPE=NaiveEngine they run inside the call that
 * queues them, and small ones ten times as fast. A `del` may come on any thread, once all passes
 * have returned. What a callback calls counts as a call of its thread. If that is yours, a list
 * that the library has handed out to you may not outlast it. If not, it has random numbers of its
 * own, and a callback may call QVRandomSeed() there.
 *
 * Exit. At exit, and after QVNotifyShutdown(), no pass begins and no `del` is called any more;
 * those that are running get two seconds to end. A language that shuts down before the process
 * exits, as interpreters do, must call that function first, and without holding a lock that its
 * callbacks need. Before code with callbacks of any kind is unloaded, free what uses them and call
 * QVNDArrayWaitAll().
 */

/*! \brief What an array is to the pass that gets it. */
enum {
  QV_TAG_INPUT = 0,
  QV_TAG_OUTPUT = 1,
  QV_TAG_INPUT_GRAD = 2,
  QV_TAG_OUTPUT_GRAD = 3,
  QV_TAG_AUX_STATE = 4
};

/*!
 * \brief The table of "_Native", whose parameter `info` is its address in hexadecimal, as "%p"
 *        prints it.
 *
 * The table must outlive all symbols, executors and queued work that use it. A saved graph holds
 * that address, and loads only in a process that has already created or invoked the operator with
 * it.
 *
 * A pass gets copies: `data[i]` holds the elements of an array of `ndims[i]` dimensions
 * `shapes[i]`, the last dimension running fastest. Store the results there; the library adds or
 * drops them where that was requested. `backward` gets all inputs and outputs, and the gradients of
 * the outputs unless the parameter `need_top_grad` is false. The functions have no way to report a
 * failure.
 */
struct NativeOpInfo {
  void (*forward)(int size, float** data, int* ndims, unsigned** shapes, int* tags, void* state);
  void (*backward)(int size, float** data, int* ndims, unsigned** shapes, int* tags, void* state);
  void (*infer_shape)(int num_tensors, int* ndims, unsigned** shapes, void* state);
  void (*list_outputs)(char*** names, void* state);
  void (*list_arguments)(char*** names, void* state);
  void* p_forward;
  void* p_backward;
  void* p_infer_shape;
  void* p_list_outputs;
  void* p_list_arguments;
};

/*!
 * \brief The table of "_NDArray", which is named and kept like that of "_Native".
 *
 * A pass stores its results; the library adds or drops them where that was requested.
 */
struct NDArrayOpInfo {
  bool (*forward)(int size, QVNDArrayHandle* arrays, int* tags, void* state);
  bool (*backward)(int size, QVNDArrayHandle* arrays, int* tags, void* state);
  bool (*infer_shape)(int num_tensors, int* ndims, unsigned** shapes, void* state);
  bool (*list_outputs)(char*** names, void* state);
  bool (*list_arguments)(char*** names, void* state);
  bool (*declare_backward_dependency)(const int* out_grads, const int* inputs, const int* outputs,
                                      int* num_deps, int** deps, void* state);
  void* p_forward;
  void* p_backward;
  void* p_infer_shape;
  void* p_list_outputs;
  void* p_list_arguments;
  void* p_declare_backward_dependency;
};

/*!
 * \brief A "Custom" operator at work, for one node of an executor or for one direct call.
 *
 * Its passes run one after the other, on one thread. It is for them to obey `reqs`, which tells for
 * each output, or each gradient of an input, what to do with it: 0 nothing, 1 or 2 store, 3 add. A
 * gradient to add to comes as zeros, and joins the sum when the pass has succeeded.
 * `is_train` is what QVExecutorForward() was told; it is false in a direct call and true for
 * `backward`. `del`, which may be null, is called once, after the last pass.
 */
struct CustomOpInfo {
  bool (*forward)(int size, QVNDArrayHandle* arrays, int* tags, const int* reqs, bool is_train,
                  void* state);
  bool (*backward)(int size, QVNDArrayHandle* arrays, int* tags, const int* reqs, bool is_train,
                   void* state);
  void (*del)(void* state);
  void* p_forward;
  void* p_backward;
  void* p_del;
};

/*!
 * \brief The description of a "Custom" operator with its parameters.
 *
 * `create_operator` gets the kind of device, "cpu", and the shapes and element types of the
 * `num_inputs` arguments. It fills `out`, which comes zeroed and is dropped without a `del` if it
 * returns false. `del`, which may be null, is called once, when the description is no longer
 * needed. Operators that it has created may still be at work then.
 */
struct CustomOpPropInfo {
  bool (*list_arguments)(char*** names, void* state);
  bool (*list_outputs)(char*** names, void* state);
  bool (*infer_shape)(int num_tensors, int* ndims, unsigned** shapes, void* state);
  bool (*declare_backward_dependency)(const int* out_grads, const int* inputs, const int* outputs,
                                      int* num_deps, int** deps, void* state);
  bool (*create_operator)(const char* ctx, int num_inputs, unsigned** shapes, int* ndims,
                          int* dtypes, struct CustomOpInfo* out, void* state);
  bool (*list_auxiliary_states)(char*** names, void* state);
  void (*del)(void* state);
  void* p_list_arguments;
  void* p_list_outputs;
  void* p_infer_shape;
  void* p_declare_backward_dependency;
  void* p_create_operator;
  void* p_list_auxiliary_states;
  void* p_del;
};

/*!
 * \brief Describes a "Custom" operator, each time that one is created, loaded or invoked.
 * \param op_type The name it was registered under.
 * \param num_kwargs Number of its parameters other than `op_type`. Settings of a symbol, such as
 *        "__lr_mult__", may be among them.
 * \param keys Their names, valid during the call.
 * \param values Their values, valid during the call.
 * \param out To be filled; it comes zeroed.
 * \return False if there can be no such operator. `out` is then dropped without a `del`.
 */
typedef bool (*CustomOpPropCreator)(const char* op_type, int num_kwargs, const char** keys,
                                    const char** values, struct CustomOpPropInfo* out);

/*!
 * \brief Registers an operator of your own, to be used as the operator "Custom" with the parameter
 *        `op_type`. A graph that has one loads in any process that has registered its type.
 * \param op_type Its name. An earlier registration of that name is replaced, with a warning;
 *        operators that exist stay as they are.
 * \param creator Describes it.
 */
int QVCustomOpRegister(const char* op_type, CustomOpPropCreator creator);

/* ---- Not in this build: these functions always fail and name the missing build option ---- */

/*! \brief Would choose what the profiler records. */
int QVSetProfilerConfig(void);
/*! \brief Would start and stop the profiler. */
int QVSetProfilerState(void);
/*! \brief Would write the profile to its file. */
int QVDumpProfile(void);
/*! \brief Would compile a GPU kernel. */
int QVRtcCreate(void);
/*! \brief Would run a GPU kernel. */
int QVRtcPush(void);
/*! \brief Would free a GPU kernel. */
int QVRtcFree(void);

#pragma GCC visibility pop
#ifdef __cplusplus
}
#endif
