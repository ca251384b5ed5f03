/*!
 * \file c_predict_api.h
 * \brief The small C interface that runs trained networks.
 *
 * It needs two files: the network, which QVSymbolSaveToFile() of c_api.h writes as JSON, and its
 * parameters, which QVNDArraySave() writes under the names "arg:" and "aux:" followed by the names
 * of the arguments and auxiliary states. With both read into memory, a prediction is
 *
 *     const char* keys[] = {"data"};
 *     const uint32_t offsets[] = {0, 4}, dims[] = {1, 1, 28, 28};
 *     float scores[10];
 *     QVPredictorHandle net;
 *
 *     if (QVPredCreate(json, params, params_size, 1, 0, 1, keys, offsets, dims, &net) != 0 ||
 *         QVPredSetInput(net, "data", image, 28 * 28) != 0 ||
 *         QVPredForward(net) != 0 ||
 *         QVPredGetOutput(net, 0, scores, 10) != 0) {
 *       fprintf(stderr, "%s\n", QVGetLastError());
 *       exit(1);
 *     }
 *
 * and QVPredFree() ends it. All values are 32-bit floats. Sizes count values, but
 * `param_size` and `list_size` count bytes.
 *
 * A function returns 0 when it has succeeded and -1 when it has failed; QVGetLastError() then tells
 * why. Messages also go to stderr, which a server should keep open. A failed call writes no handle.
 * Null pointers are refused; the free functions accept them. Any thread may call any function, but
 * one predictor is used by one thread at a time. The first predictor of a process is made before
 * other threads work with operators. A forked process can go on with those predictors of its parent
 * that were not computing when it forked.
 *
 * For the most answers a second, run a process for each core. Before these start, set
 * OMP_NUM_THREADS to 1 and QUORVEL_ENGINE_TYPE to NaiveEngine. If it must be one process, set
 * OMP_NUM_THREADS to 1 and QUORVEL_CPU_WORKER_NTHREADS to the number of cores before it starts; the
 * first alone leaves all work to one core. Then make and run a predictor for each core, each in a
 * thread of its own: those that one thread has made take turns if they have a "Dropout", for
 * example.
 */
#pragma once

#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif
#pragma GCC visibility push(default)

/*! \brief A network with its parameters, ready to run. */
typedef void* QVPredictorHandle;
/*! \brief Named arrays read from a file. */
typedef void* QVNDListHandle;

/*!
 * \brief The message of the calling thread's latest failure.
 * \return A text that stays valid until the thread's next failure or its end; "" if there was none.
 */
const char* QVGetLastError(void);

/*!
 * \brief Makes a predictor, which keeps copies of all that it is given.
 * \param symbol_json The network as JSON text.
 * \param param_bytes The parameters, as QVNDArraySave() writes them. A name is "arg:" with that of
 *                    an argument, or "aux:" with that of an auxiliary state; others are ignored.
 *                    Every auxiliary state must be there. An argument that is not starts as zeros,
 *                    with a warning unless it is an input or its name ends in "label".
 * \param param_size Number of those bytes.
 * \param device_type 1, the CPU.
 * \param device_id Number of the device; a negative one counts as 0.
 * \param input_count Number of inputs.
 * \param input_keys Their names; those that the network lacks are ignored. A parameter whose shape
 *                   does not follow from those of the inputs, such as "scale" in
 *                   broadcast_mul(data, scale), is listed among them, unless its variable has the
 *                   attribute "__shape__".
 * \param input_shape_offsets `input_count` + 1 offsets into `input_shape_dims`, beginning with 0:
 *                            the dimensions of input i stand from offset i up to offset i + 1.
 * \param input_shape_dims The dimensions of all inputs, one after the other.
 * \param out_predictor Receives the predictor.
 */
int QVPredCreate(const char* symbol_json, const void* param_bytes, int param_size, int device_type,
                 int device_id, uint32_t input_count, const char* const* input_keys,
                 const uint32_t* input_shape_offsets, const uint32_t* input_shape_dims,
                 QVPredictorHandle* out_predictor);

/*!
 * \brief Makes a predictor like QVPredCreate(), with outputs of your choice.
 * \param output_count Number of outputs; 0 keeps the network's own.
 * \param output_keys Names of the operators whose results become the outputs, in this order:
 *                    "fc1" for the one that QVSymbolListOutputs() calls "fc1_output". Only what
 *                    they need is computed; that includes the label of a loss, whose shape is then
 *                    listed among the inputs.
 */
int QVPredCreatePartialOut(const char* symbol_json, const void* param_bytes, int param_size,
                           int device_type, int device_id, uint32_t input_count,
                           const char* const* input_keys, const uint32_t* input_shape_offsets,
                           const uint32_t* input_shape_dims, uint32_t output_count,
                           const char* const* output_keys, QVPredictorHandle* out_predictor);

/*!
 * \brief Fills an input, or replaces a parameter, but no auxiliary state.
 * \param predictor The predictor.
 * \param key Name of the input.
 * \param data Its values, row by row.
 * \param size Their number, which must be the input's.
 */
int QVPredSetInput(QVPredictorHandle predictor, const char* key, const float* data, uint32_t size);

/*! \brief Starts the computation; QVPredGetOutput() waits for it. */
int QVPredForward(QVPredictorHandle predictor);

/*!
 * \brief Starts one step of the computation, for callers that show how far it is.
 * \param predictor The predictor.
 * \param step Number of the step, from 0; a number beyond the last step runs nothing.
 * \param steps_left Receives the number of steps after this one.
 */
int QVPredPartialForward(QVPredictorHandle predictor, int step, int* steps_left);

/*!
 * \brief Tells the shape of an output.
 * \param predictor The predictor.
 * \param out_index Number of the output.
 * \param shape_data Receives the dimensions, valid as long as the predictor.
 * \param shape_ndim Receives their number.
 */
int QVPredGetOutputShape(QVPredictorHandle predictor, uint32_t out_index,
                         const uint32_t** shape_data, uint32_t* shape_ndim);

/*!
 * \brief Copies an output out, after waiting for the computation.
 * \param predictor The predictor.
 * \param index Number of the output.
 * \param data Receives the values, row by row.
 * \param size Their number, which must be the output's.
 */
int QVPredGetOutput(QVPredictorHandle predictor, uint32_t index, float* data, uint32_t size);

/*! \brief Frees a predictor. */
int QVPredFree(QVPredictorHandle predictor);

/*!
 * \brief Reads named arrays, for example a mean image, from the bytes that QVNDArraySave() writes.
 * \param list_bytes The bytes.
 * \param list_size Their number.
 * \param out_list Receives the list.
 * \param out_length Receives the number of arrays.
 */
int QVNDListCreate(const char* list_bytes, int list_size, QVNDListHandle* out_list,
                   uint32_t* out_length);

/*!
 * \brief Gives one array of a list. Everything handed out is valid as long as the list.
 * \param list The list.
 * \param index Number of the array.
 * \param out_key Receives its name, "" if it has none.
 * \param out_data Receives its values, row by row.
 * \param out_shape Receives its dimensions.
 * \param out_ndim Receives their number.
 */
int QVNDListGet(QVNDListHandle list, uint32_t index, const char** out_key, const float** out_data,
                const uint32_t** out_shape, uint32_t* out_ndim);

/*! \brief Frees a list. */
int QVNDListFree(QVNDListHandle list);

#pragma GCC visibility pop
#ifdef __cplusplus
}
#endif
