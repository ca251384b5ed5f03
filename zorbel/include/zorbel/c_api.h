/*!
 * \file c_api.h
 * \brief The C interface of the graph library: operators, symbols, and passes over graphs.
 *
 * A program that adds two variables, and lists what the sum needs:
 *
 *     #include <stdio.h>
 *     #include <zorbel/c_api.h>
 *
 *     int main(void) {
 *       ZBOpHandle add;
 *       ZBSymbolHandle sum, terms[2];
 *       uint32_t size;
 *       const char** names;
 *
 *       if (ZBGetOpHandle("elemwise_add", &add) != 0 ||
 *           ZBSymbolCreateVariable("a", &terms[0]) != 0 ||
 *           ZBSymbolCreateVariable("b", &terms[1]) != 0 ||
 *           ZBSymbolCreateAtomicSymbol(add, 0, NULL, NULL, &sum) != 0 ||
 *           ZBSymbolCompose(sum, "sum", 2, NULL, terms) != 0 ||
 *           ZBSymbolListInputNames(sum, ZB_ALL_INPUTS, &size, &names) != 0) {
 *         fprintf(stderr, "%s\n", ZBGetLastError());
 *         return 1;
 *       }
 *       for (uint32_t i = 0; i < size; ++i) puts(names[i]);
 *       ZBSymbolFree(terms[0]);
 *       ZBSymbolFree(terms[1]);
 *       ZBSymbolFree(sum);
 *       return 0;
 *     }
 *
 * Rules that hold for every function, unless its own description says otherwise:
 *
 * Status. A function returns 0 when it has succeeded and -1 when it has failed. ZBGetLastError()
 * then tells why. A failed call writes no handle; its other results have no defined value.
 *
 * Handles. Whoever receives the handle of a symbol or a graph owns it, and frees it with
 * ZBSymbolFree() or ZBGraphFree(). Operators belong to the library and are never freed.
 *
 * Nodes. A symbol, and likewise a graph, refers to nodes: operators with their inputs, and
 * variables. Symbols and graphs that are made from one another share their nodes, so that a change
 * made through one is seen through all. Only ZBSymbolCopy() makes new nodes. Nodes live as long as
 * something refers to them; in which order symbols and graphs are freed does not matter.
 *
 * Texts and lists. What a caller passes in is copied if it is needed after the call. What a
 * function hands out belongs to the library: a list stays valid until the same thread ends or calls
 * the same function again, a text until it ends or is given the next. An empty list is a null
 * pointer with a count of 0.
 *
 * Null pointers. A null handle, text or result pointer is refused with a message that names the
 * parameter. A list may be null when its count is 0.
 *
 * Threads. Any thread may call any function at any time, and may use handles that another thread
 * has received. But while a symbol or graph is being changed, no other thread may use it, nor any
 * other that shares nodes with it.
 */
#pragma once

#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif
#pragma GCC visibility push(default)

/*! \brief A registered operator. */
typedef void* ZBOpHandle;
/*! \brief A list of outputs of nodes, and with them the computation that leads there. */
typedef void* ZBSymbolHandle;
/*! \brief Such a list with named attributes, on which passes work. */
typedef void* ZBGraphHandle;

/*! \brief Which variables to list: all, those that are only read, or those that operators write. */
enum { ZB_ALL_INPUTS = 0, ZB_READ_ONLY_INPUTS = 1, ZB_MUTATED_INPUTS = 2 };

/*! \brief Whose attributes to list: those of all nodes, or of the first output's node alone. */
enum { ZB_RECURSIVE_ATTRS = 0, ZB_SHALLOW_ATTRS = 1 };

/* ---- Errors ---- */

/*!
 * \brief The message of the calling thread's latest failure.
 * \return A text that stays valid until the thread's next failure or its end; "" if there was no
 *         failure. Success does not clear it.
 */
const char* ZBGetLastError(void);

/*!
 * \brief Sets what ZBGetLastError() returns to the calling thread, for code that reports errors of
 *        its own in the same way.
 * \param msg The message.
 */
void ZBAPISetLastError(const char* msg);

/* ---- Operators ----
 *
 * Call QVListAllOpNames() of quorvel/c_api.h first. Before that, layers such as "Convolution" are
 * missing, or there but of no use yet. */

/*!
 * \brief Finds an operator.
 * \param name Its name or one of its aliases.
 * \param out Receives the operator.
 */
int ZBGetOpHandle(const char* name, ZBOpHandle* out);

/*!
 * \brief Lists all operators, each once, in the order of their registration.
 * \param out_size Receives their number.
 * \param out_array Receives their handles, valid until another operator is registered.
 */
int ZBListUniqueOps(uint32_t* out_size, ZBOpHandle** out_array);

/*!
 * \brief Lists the names of all operators, aliases included, in ascending order.
 * \param out_size Receives their number.
 * \param out_array Receives the names.
 */
int ZBListAllOpNames(uint32_t* out_size, const char*** out_array);

/*!
 * \brief Describes an operator. The texts are valid for the life of the process, the lists as
 *        usual.
 * \param op The operator.
 * \param name Receives its name, also if it was found by an alias.
 * \param description Receives its description.
 * \param num_args Receives the number of documented arguments: inputs first, then parameters.
 * \param arg_names Receives the arguments' names.
 * \param arg_type_infos Receives the arguments' types, with defaults.
 * \param arg_descriptions Receives the arguments' descriptions.
 * \param return_type Receives null; may be null.
 */
int ZBGetOpInfo(ZBOpHandle op, const char** name, const char** description, uint32_t* num_args,
                const char*** arg_names, const char*** arg_type_infos,
                const char*** arg_descriptions, const char** return_type);

/* ---- Symbols ---- */

/*!
 * \brief Makes a symbol of one operator, whose inputs ZBSymbolCompose() then connects.
 *
 * Fails when the operator does not accept the parameters.
 * \param op The operator.
 * \param num_param Number of parameters.
 * \param keys Their names. The first of equal names counts. A name that begins and ends with two
 *             underscores is no parameter but any attribute that the node is to carry.
 * \param vals Their values, written as texts.
 * \param out Receives the symbol.
 */
int ZBSymbolCreateAtomicSymbol(ZBOpHandle op, uint32_t num_param, const char* const* keys,
                               const char* const* vals, ZBSymbolHandle* out);

/*!
 * \brief Makes a symbol of a new variable.
 * \param name The variable's name.
 * \param out Receives the symbol.
 */
int ZBSymbolCreateVariable(const char* name, ZBSymbolHandle* out);

/*!
 * \brief Makes one symbol that has the outputs of several.
 * \param num_symbols Number of symbols.
 * \param symbols The symbols, whose outputs follow each other in this order.
 * \param out Receives the symbol.
 */
int ZBSymbolCreateGroup(uint32_t num_symbols, const ZBSymbolHandle* symbols, ZBSymbolHandle* out);

/*!
 * \brief Makes an operator run only after others, although it reads none of their outputs. Fails if
 *  one of them needs the operator itself.
 * \param symbol A symbol with one output, that of the operator.
 * \param dependency A symbol whose outputs belong to the others.
 */
int ZBAddControlDeps(ZBSymbolHandle symbol, ZBSymbolHandle dependency);

/*! \brief Frees a symbol; null is allowed. Always returns 0. */
int ZBSymbolFree(ZBSymbolHandle symbol);

/*!
 * \brief Copies a symbol with all its nodes.
 * \param symbol The symbol to copy.
 * \param out Receives the copy.
 */
int ZBSymbolCopy(ZBSymbolHandle symbol, ZBSymbolHandle* out);

/*!
 * \brief Describes a symbol for people.
 * \param symbol The symbol.
 * \param out Receives the description.
 */
int ZBSymbolPrint(ZBSymbolHandle symbol, const char** out);

/*!
 * \brief Looks up an attribute of the node that the symbol's outputs belong to.
 * \param symbol The symbol.
 * \param key The attribute's name; "name" stands for the name of the node.
 * \param out Receives the value, or null if there is none.
 * \param success Receives 1 if there is a value, and 0 if there is none or if the outputs belong to
 *                several nodes.
 */
int ZBSymbolGetAttr(ZBSymbolHandle symbol, const char* key, const char** out, int* success);

/*!
 * \brief Sets attributes, and so parameters, of the node that the symbol's outputs belong to.
 *
 * Fails when they belong to several nodes, and when the operator does not accept the parameters.
 * A layer does not look at them: it keeps working with the parameters it was made with. None can
 * change how many inputs or outputs the operator has.
 *
 * Name notes of your own like "__note__". A saved graph in which a layer has another attribute that
 * is none of its parameters cannot be loaded.
 * \param symbol The symbol.
 * \param num_param Number of attributes.
 * \param keys Their names; "name" renames the node.
 * \param vals Their values.
 */
int ZBSymbolSetAttrs(ZBSymbolHandle symbol, uint32_t num_param, const char* const* keys,
                     const char* const* vals);

/*!
 * \brief Lists attributes, in no particular order.
 * \param symbol The symbol.
 * \param option ZB_RECURSIVE_ATTRS for the attributes of all nodes, whose names then begin with the
 *               name of the node and "$", or ZB_SHALLOW_ATTRS.
 * \param out_size Receives the number of attributes.
 * \param out_array Receives twice as many texts: each name is followed by its value.
 */
int ZBSymbolListAttrs(ZBSymbolHandle symbol, int option, uint32_t* out_size,
                      const char*** out_array);

/*!
 * \brief Lists the variables that a symbol depends on.
 * \param symbol The symbol.
 * \param option ZB_ALL_INPUTS, ZB_READ_ONLY_INPUTS or ZB_MUTATED_INPUTS.
 * \param out_size Receives their number.
 * \param out_array Receives a symbol for each. The caller frees these; they outlive the list.
 */
int ZBSymbolListInputVariables(ZBSymbolHandle symbol, int option, uint32_t* out_size,
                               ZBSymbolHandle** out_array);

/*!
 * \brief Lists the names of the variables that a symbol depends on, in the same order.
 * \param symbol The symbol.
 * \param option ZB_ALL_INPUTS, ZB_READ_ONLY_INPUTS or ZB_MUTATED_INPUTS.
 * \param out_size Receives their number.
 * \param out_array Receives their names.
 */
int ZBSymbolListInputNames(ZBSymbolHandle symbol, int option, uint32_t* out_size,
                           const char*** out_array);

/*!
 * \brief Lists the names of a symbol's outputs.
 * \param symbol The symbol.
 * \param out_size Receives their number.
 * \param out_array Receives their names.
 */
int ZBSymbolListOutputNames(ZBSymbolHandle symbol, uint32_t* out_size, const char*** out_array);

/*!
 * \brief Takes one output of a symbol.
 * \param symbol The symbol.
 * \param index Number of the output.
 * \param out Receives a symbol with that output alone.
 */
int ZBSymbolGetOutput(ZBSymbolHandle symbol, uint32_t index, ZBSymbolHandle* out);

/*!
 * \brief Takes every value inside a symbol.
 * \param symbol The symbol.
 * \param out Receives a symbol whose outputs are all variables and all outputs of all operators.
 */
int ZBSymbolGetInternals(ZBSymbolHandle symbol, ZBSymbolHandle* out);

/*!
 * \brief Connects the inputs of a symbol, and names it.
 *
 * An operator that has no inputs yet takes the given symbols; inputs that are left out become new
 * variables, named after the operator and the input ("fc1_weight"). In a symbol that has inputs,
 * the given symbols take the place of the variables that the keys name. If the call fails, the
 * symbol is as before.
 * \param symbol The symbol to change.
 * \param name The name for the node of its first output; null stands for "".
 * \param num_args Number of given symbols, each of which has one output.
 * \param keys Names of the inputs or variables they are for, or null to connect them in order.
 * \param args The given symbols.
 */
int ZBSymbolCompose(ZBSymbolHandle symbol, const char* name, uint32_t num_args,
                    const char* const* keys, const ZBSymbolHandle* args);

/* ---- Graphs ---- */

/*!
 * \brief Makes a graph, without attributes, of the nodes of a symbol.
 * \param symbol The symbol.
 * \param out Receives the graph.
 */
int ZBGraphCreate(ZBSymbolHandle symbol, ZBGraphHandle* out);

/*! \brief Frees a graph; null is allowed. Always returns 0. */
int ZBGraphFree(ZBGraphHandle graph);

/*!
 * \brief Makes a symbol of the outputs of a graph.
 * \param graph The graph.
 * \param out Receives the symbol.
 */
int ZBGraphGetSymbol(ZBGraphHandle graph, ZBSymbolHandle* out);

/*!
 * \brief Sets an attribute of a graph.
 * \param graph The graph.
 * \param key The attribute's name.
 * \param json A list of the value's type and the value itself, such as `["str", "a text"]`,
 *             `["int", 1]`, `["size_t", 1]`, `["list_int", [1, 2]]`,
 *             `["list_shape", [[2, 3], [4]]]` or `["dict_str_int", {"dev1": 1}]`.
 */
int ZBGraphSetJSONAttr(ZBGraphHandle graph, const char* key, const char* json);

/*!
 * \brief Looks up an attribute of a graph.
 *
 * Fails when the value is of a type that cannot be written as JSON.
 * \param graph The graph.
 * \param key The attribute's name.
 * \param out Receives the value in the form of ZBGraphSetJSONAttr(). It is left alone when there
 *            is no such attribute.
 * \param success Receives 1 if there is such an attribute, else 0.
 */
int ZBGraphGetJSONAttr(ZBGraphHandle graph, const char* key, const char** out, int* success);

/*!
 * \brief Sets an attribute of a graph to a list of outputs of nodes, as the pass "Gradient" takes
 *        them.
 * \param graph The graph.
 * \param key The attribute's name.
 * \param symbol A symbol with these outputs.
 */
int ZBGraphSetNodeEntryListAttr_(ZBGraphHandle graph, const char* key, ZBSymbolHandle symbol);

/*!
 * \brief Runs passes, each on the result of the one before.
 *
 * Passes find their arguments in attributes of the graph, and leave there what they have found out.
 * \param graph The graph, which is not changed.
 * \param num_pass Number of passes.
 * \param pass_names Their names: "InferShape", "InferType", "PlanMemory", "Gradient",
 *                   "OrderMutation", "PlaceDevice", "SaveJSON", "LoadJSON" or "LoadLegacyJSON".
 * \param out Receives the resulting graph.
 */
int ZBGraphApplyPasses(ZBGraphHandle graph, uint32_t num_pass, const char* const* pass_names,
                       ZBGraphHandle* out);

#pragma GCC visibility pop
#ifdef __cplusplus
}
#endif
