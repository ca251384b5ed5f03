/*
 * Reads examples from CSV files, one row each, with the labels from a second source or a constant
 * zero. The two readers advance in step, so row n of the labels belongs to row n of the data, and
 * BeforeFirst rewinds both and the index. A row is handed on as a blob over the parser's own
 * values, without a copy.
 */
#include <zorbel/tuple.h>

#include "io/stages.h"

namespace quorvel::io {
namespace {

struct CSVIterParam : kestro::Parameter<CSVIterParam> {
  std::string data_csv;
  TShape data_shape;
  std::string label_csv;
  TShape label_shape;
  KESTRO_DECLARE_PARAMETER(CSVIterParam) {
    KESTRO_DECLARE_FIELD(data_csv).describe("The filename of a CSV file or a directory path");
    KESTRO_DECLARE_FIELD(data_shape).describe("The shape of one example");
    KESTRO_DECLARE_FIELD(label_csv).set_default("NULL").describe(
        "The filename of a CSV file or a directory path. If NULL, all labels will be returned "
        "as 0");
    KESTRO_DECLARE_FIELD(label_shape).set_default(TShape{1}).describe("The shape of one label.");
  }
};

/*! \brief The rows of CSV files, one by one, as blobs of a given shape. */
class RowReader {
 public:
  void Open(const std::string& path, const TShape& shape) {
    CHECK(shape.ndim() != 0 && shape.Size() != 0) << "the shape " << shape << " has no elements";
    path_ = path;
    shape_ = shape;
    parser_ = kestro::Parser<unsigned>::Create(path, 0, 1, "csv");
  }
  bool is_open() const { return parser_ != nullptr; }

  void BeforeFirst() {
    parser_->BeforeFirst();
    row_ = rows_ = 0;
  }
  bool Next(uint32_t index, TBlob* out) {
    // A loop, since a block may hold no rows; after BeforeFirst both counters are 0, which forces
    // a new block to be fetched.
    while (row_ == rows_) {
      if (!parser_->Next()) return false;
      row_ = 0;
      rows_ = parser_->Value().size;
    }
    const kestro::Row<unsigned> row = parser_->Value()[row_++];
    // The whole row must fill the shape: (2, 3) wants 6 values. The index counts from 0 and the
    // message from 1.
    CHECK_EQ(row.length, shape_.Size())
        << "The data size in CSV do not match size of shape: specified shape=" << shape_
        << ", the csv row-length=" << row.length << " in row " << index + 1 << " of " << path_;
    *out = TBlob(const_cast<float*>(row.value), shape_, vexil::cpu::kDevMask, vexil::kFloat32);
    return true;
  }

 private:
  std::unique_ptr<kestro::Parser<unsigned>> parser_;
  std::string path_;
  TShape shape_;
  /*! \brief The next row of the current block, and their number. */
  size_t row_ = 0;
  size_t rows_ = 0;
};

class CSVIter : public IIterator<DataInst> {
 public:
  void Init(const kestro::parameter::KeyValues& kwargs) override {
    CSVIterParam param;
    param.Init(kwargs, kestro::parameter::kIgnoreUnknown);
    data_.Open(param.data_csv, param.data_shape);
    if (param.label_csv != "NULL") label_.Open(param.label_csv, param.label_shape);
    // Without a label file the second blob stays on zero_label_ for good, and label_shape plays no
    // part; otherwise each label row replaces it.
    instance_.data = {TBlob(),
                      TBlob(&zero_label_, TShape{1}, vexil::cpu::kDevMask, vexil::kFloat32)};
  }

  void BeforeFirst() override {
    data_.BeforeFirst();
    if (label_.is_open()) label_.BeforeFirst();
    next_index_ = 0;
  }

  bool Next() override {
    instance_.index = next_index_++;
    // The data comes first, so its end ends the pass; label rows beyond it are not looked at.
    if (!data_.Next(instance_.index, &instance_.data[0])) return false;
    if (label_.is_open()) {
      CHECK(label_.Next(instance_.index, &instance_.data[1]))
          << "Data CSV's row is smaller than the number of rows in label_csv: label_csv ends after "
          << instance_.index << " rows, and data_csv goes on";
    }
    return true;
  }

  const DataInst& Value() const override { return instance_; }

 private:
  RowReader data_;
  RowReader label_;
  // instance_ keeps the address of this field, so moving the iterator in memory would leave the
  // blob behind.
  float zero_label_ = 0.0f;
  uint32_t next_index_ = 0;
  DataInst instance_;
};

KESTRO_REGISTER(DataIteratorReg, "CSVIter")
    .describe(R"(Iterating on CSV files

Assume there is CSV file at ``data/data.csv`` with content::

  1,2,3
  2,3,4
  3,4,5
  4,5,6

If we set::

  data_csv = 'data/data.csv'
  data_shape = (3,)
  batch_size = 2

Then this iterator will reads two batches::

  [[ 1.  2.  3.]
   [ 2.  3.  4.]]
  [[ 3.  4.  5.]
   [ 4.  5.  6.]]

If set ``data_csv = 'data/'``, then all files in this directory will be read.

)" DEFINED_HERE)
    .add_arguments(CSVIterParam::__MANAGER__()->GetFieldInfo())
    .add_arguments(BatchParam::__MANAGER__()->GetFieldInfo())
    .add_arguments(PrefetcherParam::__MANAGER__()->GetFieldInfo())
    .set_function([] {
      // BatchLoader copies each row into the batch, since CSVIter points at the parser's memory
      // rather than at what it is offered.
      return std::make_unique<PrefetcherIter>(
          std::make_unique<BatchLoader>(std::make_unique<CSVIter>()), true);
    });

}  // namespace
}  // namespace quorvel::io
