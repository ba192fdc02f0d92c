// Something of which there is only so much for all, such as memory:
//
//   static async::Stock memory(256 << 20);
//   async::Holding text(memory, async::current_party(), [socket] { hang_up(socket); });
//   text.hold(size);
//
// Nothing is ever refused. When the stock is used up, whichever party holds most gives way with the largest of what it
// holds, of equal ones with the oldest.
#pragma once
#include <functional>
#include <list>
#include <map>
#include <mutex>
#include <string>

namespace async {

class Holding;

class Stock {
 public:
  explicit Stock(std::size_t most) : most_(most) {}
  void make_room();  // one gives way now, since something behind this stock runs short

 private:
  friend class Holding;
  struct Party {
    std::size_t size = 0, holdings = 0;
  };
  using Parties = std::map<std::string, Party>;

  void end_largest();

  const std::size_t most_;
  std::mutex mutex_;
  std::size_t size_ = 0;
  Parties parties_;
  std::list<Holding*> holdings_;  // the oldest first
};

class Holding {
 public:
  // `end` frees what is held, or makes its owner do so soon. It is called once at most, on any thread, and must neither
  // wait nor touch this stock.
  Holding(Stock& stock, const std::string& party, std::function<void()> end);
  Holding(const Holding&) = delete;
  ~Holding();

  void hold(std::size_t size);  // from now on; nothing any more once it has ended

 private:
  friend class Stock;
  void resize(std::size_t size);
  void leave();

  Stock& stock_;
  Stock::Parties::iterator party_;
  std::list<Holding*>::iterator place_;
  std::size_t size_ = 0;
  std::function<void()> end_;  // none once it was called
};

}  // namespace async
