/*!
 * \file kvstore.h
 * \brief The store that sums arrays by key: gradients go in, weights come out.
 */
#pragma once

#include <quorvel/ndarray.h>

#include <functional>
#include <memory>
#include <string>
#include <utility>
#include <vector>

namespace quorvel {

/*!
 * \brief An array for each key. One thread at a time may use a store.
 *
 * Its functions leave the sums and copies to the engine and return. Keys and values come in lists
 * of equal length.
 */
class KVStore {
 public:
  /*! \brief Changes the stored value of a key by the sum that a push has received for it. */
  using Updater = std::function<void(int key, const NDArray& received, NDArray* stored)>;
  using Controller = std::function<void(int cmd_id, const std::string& cmd_body)>;

  /*! \brief A new store. With "device" in its type, it sums on the devices of the arrays. */
  static std::unique_ptr<KVStore> Create(const std::string& type_name);
  virtual ~KVStore() = default;

  /*! \brief What Create was given, in lower case. */
  const std::string& type() const { return type_; }

  /*! \brief Stores copies of the values under keys that are new. */
  virtual void Init(const std::vector<int>& keys, const std::vector<NDArray>& values) = 0;
  /*!
   * \brief Sums the values of each key and calls the updater with the sum.
   *  Without an updater the sum becomes the stored value: of a single array, that array itself.
   */
  virtual void Push(const std::vector<int>& keys, const std::vector<NDArray>& values,
                    int priority) = 0;
  /*! \brief Copies into each array the value of its key. */
  virtual void Pull(const std::vector<int>& keys, const std::vector<NDArray*>& values,
                    int priority) = 0;
  virtual void set_updater(const Updater& updater) {
    CHECK(updater) << "invalid updater";
    updater_ = updater;
  }

  // For stores that several processes share. These are the answers of a process that is alone.
  virtual int get_rank() const { return 0; }
  virtual int get_group_size() const { return 1; }
  virtual int get_num_dead_node(int node_id, int timeout) const { return 0; }
  virtual void Barrier() {}
  virtual void SendCommandToServers(int cmd_id, const std::string& cmd_body) {}
  virtual void RunServer(const Controller& controller) {}
  void set_barrier_before_exit(bool barrier_before_exit) {
    LOG(FATAL) << "compile with USE_DIST_KVSTORE=1 to enable barrier";
  }

 protected:
  Updater updater_;
  /*! \brief Whether the processes of a shared store wait for each other before they end. */
  bool barrier_before_exit_ = true;

 private:
  std::string type_;
};

}  // namespace quorvel
