/*!
 * \file replace.h
 * \brief Files that are written as a whole.
 */
#pragma once

#include <kestro/io.h>

#include <memory>
#include <string>

namespace kestro {

/*!
 * \brief Opens a URI for writing a whole file, which takes its place when the stream is flushed.
 *
 * Until then it has another name, and is removed with the stream: whatever fails, an older file
 * stays as it was, and nobody reads half a file. Hard links keep the older file. What cannot be
 * replaced, such as a pipe or a file in a folder that cannot be written, is written where it is.
 */
std::unique_ptr<Stream> ReplaceFile(const std::string& uri);

}  // namespace kestro
