// Trains a small convolutional network to read digits, and uses it, through the C interface alone.
#include <quorvel/c_api.h>
#include <quorvel/c_predict_api.h>
#include <unistd.h>
#include <zorbel/c_api.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <map>
#include <memory>
#include <stdexcept>
#include <string>
#include <vector>

#include "draw_digits.h"

namespace {

// The batch size is built into the arrays that Trainer binds, the batches that Digits requests and
// the averages in Progress, so these must agree.
constexpr uint32_t kBatch = 100, kPixels = 28 * 28, kClasses = 10;

// The interface in terms of C++: failures are exceptions, and handles free what they hold.

void Check(int status) {
  // The exception copies the message, whose text belongs to the library and may be replaced by the
  // thread's next failure.
  if (status != 0) throw std::runtime_error(QVGetLastError());
}

// With the free function as a template argument, each kind of handle becomes a type of its own,
// although all are void* underneath: an Array cannot be passed where a Symbol is expected. The
// status is dropped, as a deleter cannot report it.
template <int (*free)(void*)>
struct Free {
  void operator()(void* handle) const { free(handle); }
};
using Array = std::unique_ptr<void, Free<QVNDArrayFree>>;
using Symbol = std::unique_ptr<void, Free<QVSymbolFree>>;
using Executor = std::unique_ptr<void, Free<QVExecutorFree>>;
using Iterator = std::unique_ptr<void, Free<QVDataIterFree>>;
using Predictor = std::unique_ptr<void, Free<QVPredFree>>;
using Params = std::map<std::string, std::string>;

/*! \brief Parameters as the lists of texts that the interface takes. */
struct Texts {
  // The pointers lead into the copy held here, not into the argument, so a temporary map may be
  // passed in. They are valid only as long as this object.
  explicit Texts(const Params& given) : params(given) {
    for (const auto& [key, value] : params) {
      keys.push_back(key.c_str());
      values.push_back(value.c_str());
    }
  }
  uint32_t size() const { return static_cast<uint32_t>(keys.size()); }

  // Constant, so that no later change can free the strings that the two lists point to.
  const Params params;
  std::vector<const char*> keys, values;
};

QVOperatorHandle FindOperator(const char* name) {
  // Layers can be found once the operators have been listed.
  uint32_t count;
  const char** names;
  // Runs once in the process, at the first call. Only the status is kept, so a failed listing
  // makes later calls throw as well.
  static const int listed = QVListAllOpNames(&count, &names);
  Check(listed);
  QVOperatorHandle op;
  Check(ZBGetOpHandle(name, &op));
  return op;
}

/*! \brief Runs an operator whose result goes into an array that exists. */
void Run(const char* op, const std::vector<QVNDArrayHandle>& inputs, QVNDArrayHandle output,
         const Params& params) {
  const Texts texts(params);
  // A given list with a count of 1 makes the operator write into that array; a null list would ask
  // for a new one.
  int num_outputs = 1;
  QVNDArrayHandle* outputs = &output;
  Check(QVImperativeInvoke(FindOperator(op), static_cast<int>(inputs.size()), inputs.data(),
                           &num_outputs, &outputs, static_cast<int>(texts.size()),
                           texts.keys.data(), texts.values.data()));
}

Symbol Variable(const char* name) {
  QVSymbolHandle variable;
  // A failed call writes no handle, so the handle is wrapped only after the check.
  Check(QVSymbolCreateVariable(name, &variable));
  return Symbol(variable);
}

/*! \brief A layer on top of another. Its weights become variables of their own. */
Symbol Layer(const char* op, const char* name, const Symbol& input, const Params& params) {
  const Texts texts(params);
  QVSymbolHandle layer;
  Check(QVSymbolCreateAtomicSymbol(FindOperator(op), texts.size(), texts.keys.data(),
                                   texts.values.data(), &layer));
  // Takes ownership before composing, so that the symbol is freed if that fails.
  Symbol result(layer);
  const char* key = "data";
  const QVSymbolHandle data = input.get();
  // Composing changes the symbol in place. Only the data is connected; what is left open gets a
  // name from the layer, such as "conv1_weight", and Trainer later gives it an array.
  Check(QVSymbolCompose(layer, name, 1, &key, &data));
  return result;
}

Symbol BuildNetwork() {
  // Each assignment frees the previous handle, but the new layer keeps what it was made from. If
  // the kernels move by one pixel without padding, the side of an image goes 28, 24, 12, 8, 4, and
  // full1 sees 32 * 4 * 4 = 512 values.
  Symbol net = Variable("data");
  net = Layer("Convolution", "conv1", net, {{"kernel", "(5,5)"}, {"num_filter", "16"}});
  net = Layer("Activation", "relu1", net, {{"act_type", "relu"}});
  net = Layer("Pooling", "pool1", net,
              {{"kernel", "(2,2)"}, {"stride", "(2,2)"}, {"pool_type", "max"}});
  net = Layer("Convolution", "conv2", net, {{"kernel", "(5,5)"}, {"num_filter", "32"}});
  net = Layer("Activation", "relu2", net, {{"act_type", "relu"}});
  net = Layer("Pooling", "pool2", net,
              {{"kernel", "(2,2)"}, {"stride", "(2,2)"}, {"pool_type", "max"}});
  net = Layer("FullyConnected", "full1", net, {{"num_hidden", "128"}});
  net = Layer("Activation", "relu3", net, {{"act_type", "relu"}});
  net = Layer("FullyConnected", "full2", net, {{"num_hidden", std::to_string(kClasses)}});
  // The name matters: it makes the open label input "softmax_label", which Trainer looks up and
  // keeps out of the weights.
  return Layer("SoftmaxOutput", "softmax", net, {});
}

/*! \brief A network with its weights, their gradients and the momentum of their updates. */
class Trainer {
 public:
  // Gets the names and shapes of all variables from the network and the batch shape, makes and
  // fills their arrays, and binds them. Index i means the same variable in names_, args_, grads_
  // and momenta_, in the order that binding expects.
  explicit Trainer(const Symbol& net) {
    const char* key = "data";
    // The offsets say that the only known shape takes entries 0 up to 4 of the list of dimensions.
    const uint32_t offsets[] = {0, 4}, shape[] = {kBatch, 1, 28, 28};
    uint32_t size, state_count, ignored;
    const uint32_t *ndims, *state_ndims, *ignored_ndims;
    const uint32_t **shapes, **state_shapes, **ignored_shapes;
    int complete;
    const char** names;
    Check(QVSymbolListArguments(net.get(), &size, &names));
    // Copied, because the list belongs to the library and the pointer is reused for the states
    // below.
    names_.assign(names, names + size);
    Check(QVSymbolListAuxiliaryStates(net.get(), &state_count, &names));
    state_names_.assign(names, names + state_count);
    Check(QVSymbolInferShape(net.get(), 1, &key, offsets, shape, &size, &ndims, &shapes, &ignored,
                             &ignored_ndims, &ignored_shapes, &state_count, &state_ndims,
                             &state_shapes, &complete));
    std::vector<QVNDArrayHandle> args, grads, states;
    std::vector<uint32_t> requests;
    for (uint32_t i = 0; i < size; ++i) {
      // Data and label get gradient and momentum arrays too, which keeps the indices equal; these
      // stay unused.
      for (std::vector<Array>* arrays : {&args_, &grads_, &momenta_}) {
        QVNDArrayHandle array;
        Check(QVNDArrayCreate(shapes[i], ndims[i], QV_CPU, 0, 0, &array));
        arrays->emplace_back(array);
        // New arrays have undefined values. Momentum must begin with 0, and biases keep this 0 as
        // their first value.
        Run("_set_value", {}, array, {{"src", "0"}});
      }
      // Biases have one dimension and are left at 0; weights need random values, or units of a
      // layer would all learn the same.
      if (IsWeight(i) && ndims[i] > 1) {
        // So that signals neither grow nor fade on their way through the layers.
        double inputs = 1;
        // Multiplies all dimensions but the first, which counts the outputs. For conv2,
        // (32,16,5,5) gives 16 * 5 * 5 = 400 inputs and a scale of sqrt(2 / 400), about 0.071.
        for (uint32_t k = 1; k < ndims[i]; ++k) inputs *= shapes[i][k];
        std::string dims;
        for (uint32_t k = 0; k < ndims[i]; ++k) dims += std::to_string(shapes[i][k]) + ",";
        Run("normal", {}, args_[i].get(),
            {{"shape", "(" + dims + ")"}, {"scale", std::to_string(std::sqrt(2 / inputs))}});
      } else if (names_[i].find("_gamma") != std::string::npos) {
        // BatchNorm, should you add it, multiplies by this. With 0, nothing would learn.
        Run("_set_value", {}, args_[i].get(), {{"src", "1"}});
      }
      args.push_back(args_[i].get());
      grads.push_back(grads_[i].get());
      // No gradient is computed for the images and labels, which are not learned.
      requests.push_back(IsWeight(i) ? QV_GRAD_WRITE : QV_GRAD_NULL);
    }
    for (uint32_t i = 0; i < state_count; ++i) {
      QVNDArrayHandle array;
      Check(QVNDArrayCreate(state_shapes[i], state_ndims[i], QV_CPU, 0, 0, &array));
      states_.emplace_back(array);
      // Those of BatchNorm are a mean, which begins with 0, and a variance, which begins with 1.
      Run("_set_value", {}, array, {{"src", i % 2 == 0 ? "0" : "1"}});
      states.push_back(array);
    }
    QVExecutorHandle executor;
    // The executor works on the memory of these arrays from now on. Later calls therefore write
    // into them and never replace them.
    Check(QVExecutorBind(net.get(), QV_CPU, 0, size, args.data(), grads.data(), requests.data(),
                         state_count, states.data(), &executor));
    executor_.reset(executor);
  }

  /*! \brief Shows the network a batch; returns the probability of each class for each image. */
  std::vector<float> Forward(QVNDArrayHandle images, QVNDArrayHandle labels, double learning_rate) {
    // The batch is copied into the bound arrays, the only ones that the executor reads.
    Run("_copyto", {images}, Argument("data"), {});
    Run("_copyto", {labels}, Argument("softmax_label"), {});
    // A rate of 0 means testing: no backward pass, and the weights stay as they are.
    const bool train = learning_rate > 0;
    Check(QVExecutorForward(executor_.get(), train));
    if (train) {
      // No head gradients are passed, because the only output is a loss.
      Check(QVExecutorBackward(executor_.get(), 0, nullptr));
      // The gradient is multiplied by 1 / 100, the share of one image in the batch.
      const Params params = {{"lr", std::to_string(learning_rate)},
                             {"momentum", "0.9"},
                             {"wd", "0.0001"},
                             {"rescale_grad", std::to_string(1.0 / kBatch)}};
      for (size_t i = 0; i < args_.size(); ++i) {
        if (!IsWeight(i)) continue;
        // The weight is also the output, so it changes in place for the next forward pass. The
        // momentum is written as well, and carries over to the next batch.
        Run("sgd_mom_update", {args_[i].get(), grads_[i].get(), momenta_[i].get()}, args_[i].get(),
            params);
      }
    }
    uint32_t count;
    QVNDArrayHandle* outputs;
    Check(QVExecutorOutputs(executor_.get(), &count, &outputs));
    // Each call hands out a new handle, so it has to be freed for every batch. The network has
    // just this one output.
    const Array output(outputs[0]);
    std::vector<float> probabilities(kBatch * kClasses);
    // Waits for the forward pass, which also keeps queued work from piling up over the batches. A
    // backward pass leaves outputs alone, so these probabilities are from before the update.
    Check(QVNDArraySyncCopyToCPU(output.get(), probabilities.data(), probabilities.size()));
    return probabilities;
  }

  void SaveWeights(const std::string& path) const {
    std::vector<std::string> names;
    std::vector<QVNDArrayHandle> arrays;
    for (size_t i = 0; i < args_.size(); ++i) {
      if (!IsWeight(i)) continue;
      // The prefixes keep weights and states apart in the file. Images and labels are left out,
      // since whoever loads the network brings its own.
      names.push_back("arg:" + names_[i]);
      arrays.push_back(args_[i].get());
    }
    for (size_t i = 0; i < states_.size(); ++i) {
      names.push_back("aux:" + state_names_[i]);
      arrays.push_back(states_[i].get());
    }
    std::vector<const char*> keys;
    // Taken only when the list of names is complete: growing it could move the strings and leave
    // these pointers dangling.
    for (const std::string& name : names) keys.push_back(name.c_str());
    Check(QVNDArraySave(path.c_str(), static_cast<uint32_t>(arrays.size()), arrays.data(),
                        keys.data()));
  }

 private:
  // Biases count as weights here, so they are updated and saved too.
  bool IsWeight(size_t i) const { return names_[i] != "data" && names_[i] != "softmax_label"; }
  // The name must be one of the arguments, as a miss would index past the end. The handle stays
  // owned by args_.
  QVNDArrayHandle Argument(const char* name) const {
    return args_[std::find(names_.begin(), names_.end(), name) - names_.begin()].get();
  }

  std::vector<std::string> names_, state_names_;
  std::vector<Array> args_, grads_, momenta_, states_;
  // Declared last, so it is freed before the arrays that it is bound to.
  Executor executor_;
};

/*! \brief The images and labels of a pair of MNIST files, in batches. */
class Digits {
 public:
  Digits(const std::string& images, const std::string& labels, bool shuffle) {
    // Both files are checked before the iterator opens them, so that a wrong path or a damaged
    // file gets a clear message. An image takes 784 bytes behind a head of 16, a label one byte
    // behind a head of 8.
    size_ = CountItems(images, 2051, 16, kPixels);
    if (CountItems(labels, 2049, 8, 1) != size_) {
      throw std::runtime_error(labels + " does not belong to " + images);
    }
    const Texts texts(Params{{"image", images},
                             {"label", labels},
                             {"batch_size", std::to_string(kBatch)},
                             {"shuffle", shuffle ? "1" : "0"},
                             {"silent", "1"}});
    QVDataIterHandle iterator;
    Check(QVDataIterCreateIter(FindKind(), texts.size(), texts.keys.data(), texts.values.data(),
                               &iterator));
    iterator_.reset(iterator);
  }

  // Rounds down: 20050 images make 200 batches, and 50 are left over in each pass.
  uint32_t batches() const { return size_ / kBatch; }

  /*! \brief Calls body(images, labels) for every whole batch. */
  template <typename F>
  void ForEachBatch(const F& body) {
    // Starts a new pass, so this method can be called once for each epoch.
    Check(QVDataIterBeforeFirst(iterator_.get()));
    for (uint32_t i = 0; i < batches(); ++i) {
      int more;
      QVNDArrayHandle images, labels;
      Check(QVDataIterNext(iterator_.get(), &more));
      Check(QVDataIterGetData(iterator_.get(), &images));
      // Owned at once, so the handle is freed even if the next call or the body throws. The body
      // only borrows it, and must copy what it keeps, since the iterator refills the memory later.
      const Array owned_images(images);
      Check(QVDataIterGetLabel(iterator_.get(), &labels));
      const Array owned_labels(labels);
      body(images, labels);
    }
  }

 private:
  /*! \brief The number of items that the head of an MNIST file announces, if they are all there. */
  static uint32_t CountItems(const std::string& path, uint32_t magic, size_t head, size_t item) {
    std::ifstream file(path, std::ios::binary);
    if (!file && std::filesystem::exists(path + ".gz")) {
      throw std::runtime_error("the files must be unpacked first: gunzip " + path + ".gz");
    }
    if (!file) throw std::runtime_error("cannot open " + path);
    // Reads four bytes, the highest first: 0, 0, 8, 3 give 8 * 256 + 3 = 2051. Past the end, get()
    // returns -1 and each byte counts as 255, so a file shorter than its head fails one of the
    // checks below.
    const auto number = [&file] {
      uint32_t value = 0;
      for (int i = 0; i < 4; ++i) value = value << 8 | (file.get() & 255);
      return value;
    };
    if (number() != magic)
      throw std::runtime_error(path + " is not the MNIST file that it should be");
    const uint32_t count = number();
    // The item size is a size_t, so the product is computed in that type and not in 32 bits. A
    // longer file is accepted.
    if (std::filesystem::file_size(path) < head + count * item) {
      throw std::runtime_error(path + " is cut off");
    }
    return count;
  }

  // Looks the kind up by name. The handle belongs to the library and is not freed.
  static QVDataIterCreator FindKind() {
    uint32_t count;
    QVDataIterCreator* kinds;
    Check(QVListDataIters(&count, &kinds));
    for (uint32_t i = 0; i < count; ++i) {
      const char *name, *description, **texts[3];
      uint32_t num_args;
      Check(QVDataIterGetIterInfo(kinds[i], &name, &description, &num_args, &texts[0], &texts[1],
                                  &texts[2]));
      if (std::string(name) == "MNISTIter") return kinds[i];
    }
    throw std::runtime_error("the library has no MNISTIter");
  }

  uint32_t size_;
  Iterator iterator_;
};

/*! \brief Counts how well the network does, and says so while it works. */
class Progress {
 public:
  Progress(int epochs, uint32_t batches) : epochs_(epochs), batches_(batches) {}

  void Count(const std::vector<float>& probabilities, QVNDArrayHandle labels) {
    float classes[kBatch];
    Check(QVNDArraySyncCopyToCPU(labels, classes, kBatch));
    for (uint32_t i = 0; i < kBatch; ++i) {
      const float* row = &probabilities[i * kClasses];
      const int label = static_cast<int>(classes[i]);
      // The position of the largest probability is the digit that the network reads; the
      // comparison adds 1 if it matches the label, else 0.
      right_ += std::max_element(row, row + kClasses) - row == label;
      // The limit keeps the logarithm finite when the right class gets a probability of 0; one
      // image adds at most about 23. A probability of 0.5 adds 0.69.
      loss_ -= std::log(std::max(row[label], 1e-10f));
    }
    ++seen_;
  }

  /*! \brief One line that redraws itself on a terminal; elsewhere a plain line an epoch. */
  void Show(int epoch) {
    const bool ends = seen_ == batches_;
    static const bool terminal = isatty(STDOUT_FILENO);
    // A terminal gets every tenth batch and the last one; a file or pipe gets the last one alone.
    if (!ends && (!terminal || seen_ % 10 != 0)) return;
    const double seconds =
        std::chrono::duration<double>(std::chrono::steady_clock::now() - start_).count();
    // Epochs done, with a fraction. In the second of 4 epochs, after 50 of 200 batches, it is
    // 1.25; if that took 10 s, the speed is 2500 images/s and 10 / 1.25 * 2.75 = 22 s are left. At
    // least one batch must have been counted before.
    const double done = epoch + double(seen_) / batches_;
    std::printf(
        "%sepoch %d/%d  batch %3u/%u  loss %.3f  accuracy %5.2f %%  %6.0f images/s  %2.0f s left%s",
        terminal ? "\r" : "", epoch + 1, epochs_, seen_, batches_, loss_ / (seen_ * kBatch),
        accuracy(), done * batches_ * kBatch / seconds, seconds / done * (epochs_ - done),
        ends ? "\n" : "");
    std::fflush(stdout);
    // Each epoch is measured by itself. After this, accuracy() has nothing to divide by until the
    // next Count().
    if (ends) right_ = seen_ = 0, loss_ = 0;
  }
  double accuracy() const { return 100.0 * right_ / (seen_ * kBatch); }

 private:
  // The clock starts when the object is made, so make it right before the work that it measures.
  const std::chrono::steady_clock::time_point start_ = std::chrono::steady_clock::now();
  const int epochs_;
  const uint32_t batches_;
  uint32_t seen_ = 0, right_ = 0;
  double loss_ = 0;
};

std::string ReadFile(const std::string& path) {
  std::ifstream file(path, std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}

/*! \brief Loads the saved network as a program that only uses it would, and shows what it reads. */
void ShowPredictions(const std::string& network, const std::string& weights, const float* images) {
  constexpr int kShown = 4;
  const std::string json = ReadFile(network), bytes = ReadFile(weights);
  const char* key = "data";
  // The network was trained on batches of 100 but is loaded for 4 images: weights do not depend on
  // the batch size.
  const uint32_t offsets[] = {0, 4}, shape[] = {kShown, 1, 28, 28};
  QVPredictorHandle handle;
  // The weights are binary and may contain zero bytes, so their length is passed along.
  Check(QVPredCreate(json.c_str(), bytes.data(), static_cast<int>(bytes.size()), QV_CPU, 0, 1, &key,
                     offsets, shape, &handle));
  const Predictor predictor(handle);
  float probabilities[kShown * kClasses];
  Check(QVPredSetInput(handle, key, images, kShown * kPixels));
  Check(QVPredForward(handle));
  Check(QVPredGetOutput(handle, 0, probabilities, kShown * kClasses));
  // One line of text shows the mean of two rows of pixels, as characters are taller than wide.
  // Columns 5 to 22 make 18 characters, the width of each entry in the line of results below.
  for (int y = 2; y < 26; y += 2) {
    for (int i = 0; i < kShown; ++i) {
      for (int x = 5; x < 23; ++x) {
        const float* pixel = images + i * kPixels + y * 28 + x;
        // Pixels lie between 0 and 1, so 9.99 keeps the index within the ten characters: a mean of
        // 0.5 gives 4, which is "=", and even 1 gives 9.
        std::putchar(" .:-=+*#%@"[static_cast<int>(9.99f * (pixel[0] + pixel[28]) / 2)]);
      }
    }
    std::putchar('\n');
  }
  for (int i = 0; i < kShown; ++i) {
    const float* row = probabilities + i * kClasses;
    const int digit = static_cast<int>(std::max_element(row, row + kClasses) - row);
    std::printf("    %d (%5.1f %%)   ", digit, 100 * row[digit]);
  }
  std::putchar('\n');
}

/*! \brief A place for files that nobody needs afterwards. */
class TemporaryFolder {
 public:
  ~TemporaryFolder() {
    // The path is empty unless Make() was called, so a folder that the user named is never
    // removed.
    if (!path_.empty()) std::filesystem::remove_all(path_);
  }
  std::string Make() {
    path_ = (std::filesystem::temp_directory_path() / "digits-XXXXXX").string();
    // Replaces the X's in the string itself, so path_ then holds the real name.
    if (mkdtemp(path_.data()) == nullptr) throw std::runtime_error("cannot make " + path_);
    return path_;
  }

 private:
  std::string path_;
};

constexpr char kUsage[] =
    "usage: train_digits [--epochs N] [--images N] [FOLDER]\n"
    "Trains on the MNIST files of the folder, or else on N digits that it draws itself.\n";

int Run(int argc, char** argv) {
  int epochs = 4, images = 20000;
  std::string folder;
  for (int i = 1; i < argc; ++i) {
    const std::string argument = argv[i];
    // Points to the variable that the option sets, or to nothing if the argument is no option with
    // a number.
    int* const number = argument == "--epochs"   ? &epochs
                        : argument == "--images" ? &images
                                                 : nullptr;
    if (number != nullptr) {
      *number = ++i < argc ? std::atoi(argv[i]) : 0;
      // Text that is no number is read as 0, and a missing value counts as 0, so both end here.
      if (*number < 1) throw std::runtime_error(argument + " takes a number from 1 on");
    } else if (argument[0] == '-' || !folder.empty()) {
      std::fputs(kUsage, stderr);
      return 2;
    } else {
      folder = argument;
    }
  }
  // Fewer images would make no whole batch: 99 / 100 is 0, and Progress divides by that count.
  if (images < static_cast<int>(kBatch))
    throw std::runtime_error("--images takes at least a batch of 100");

  // Captures the folder by reference, so that it also works after the folder is set below.
  const auto path = [&folder](const char* name) { return folder + "/" + name; };
  // Declared before the two Digits, so the files are removed only after their iterators are gone,
  // also when an exception ends the function.
  TemporaryFolder drawn;
  if (folder.empty()) {
    folder = drawn.Make();
    std::printf("Drawing %d digits to train on and 2000 others to test with\n", images);
    // Different seeds keep the test digits from being a repetition of the training digits.
    DrawDigits(images, 1, path("train-images-idx3-ubyte"), path("train-labels-idx1-ubyte"));
    DrawDigits(2000, 2, path("t10k-images-idx3-ubyte"), path("t10k-labels-idx1-ubyte"));
  }
  Digits training(path("train-images-idx3-ubyte"), path("train-labels-idx1-ubyte"), true);
  Digits test(path("t10k-images-idx3-ubyte"), path("t10k-labels-idx1-ubyte"), false);

  const Symbol net = BuildNetwork();
  Trainer trainer(net);
  Progress progress(epochs, training.batches());
  for (int epoch = 0; epoch < epochs; ++epoch) {
    // Halves the rate with each epoch: 0.05, 0.025, 0.0125, 0.00625.
    const double learning_rate = 0.05 * std::pow(0.5, epoch);
    training.ForEachBatch([&](QVNDArrayHandle data, QVNDArrayHandle labels) {
      progress.Count(trainer.Forward(data, labels, learning_rate), labels);
      progress.Show(epoch);
    });
  }

  // Show() is never called on this one, so its counts last until the accuracy is printed.
  Progress result(1, test.batches());
  std::vector<float> first(kBatch * kPixels);
  test.ForEachBatch([&](QVNDArrayHandle data, QVNDArrayHandle labels) {
    result.Count(trainer.Forward(data, labels, 0), labels);
    // Each batch overwrites the one before, so the pictures shown at the end are the first four of
    // the last whole batch.
    Check(QVNDArraySyncCopyToCPU(data, first.data(), first.size()));
  });
  std::printf("Accuracy on unseen digits: %.2f %%\n", result.accuracy());

  const std::string network = "digits.json", weights = "digits.params";
  // Both files go to the current folder and outlast the temporary one. The first holds the layers,
  // the second their weights; loading needs both.
  Check(QVSymbolSaveToFile(net.get(), network.c_str()));
  trainer.SaveWeights(weights);
  std::printf("Saved the network as %s and %s. Loaded again, it reads:\n", network.c_str(),
              weights.c_str());
  ShowPredictions(network, weights, first.data());
  return 0;
}

}  // namespace

int main(int argc, char** argv) {
  try {
    // Exceptions are caught here, so the stack is unwound and the temporary folder removed before
    // the program ends with 1. Wrong usage returns 2.
    return Run(argc, argv);
  } catch (const std::exception& error) {
    const std::string message = error.what();
    // Prints the first line of the message only; without a line break, find() gives npos and the
    // whole text is kept.
    std::fprintf(stderr, "train_digits: %s\n", message.substr(0, message.find('\n')).c_str());
    return 1;
  }
}
