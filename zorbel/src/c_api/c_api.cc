// The graph library's C interface.
