// The C interface of arrays, operators and everything that is not a symbol or an executor.
