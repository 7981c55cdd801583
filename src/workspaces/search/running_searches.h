// RunningSearches: the searches of files that can be stopped, by the ids that the application
// gives them.
#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <string>
#include <utility>

#include "base/async/guarded.h"

namespace brask {

// For any number of tasks.
class RunningSearches {
 public:
  // Turns true when the search is to end, with what it has found.
  using Stop = std::shared_ptr<std::atomic<bool>>;

  // Known by its id until it is dropped, or another search takes the id.
  class Entry {
   public:
    Entry(RunningSearches& all, std::string id, Stop stop)
        : all_(all), id_(std::move(id)), stop_(std::move(stop)) {}
    ~Entry() {
      const auto searches = all_.by_id_.lock();
      const auto found = searches->find(id_);
      if (found != searches->end() && found->second == stop_) searches->erase(found);
    }
    Entry(const Entry&) = delete;
    Entry& operator=(const Entry&) = delete;

    const std::atomic<bool>& stop() const { return *stop_; }

   private:
    RunningSearches& all_;
    const std::string id_;
    const Stop stop_;
  };

  // A search that has the id already is stopped, if `ends_former`, and can't be any more
  // otherwise. Without an id nobody can stop it.
  std::unique_ptr<Entry> begin(const std::string& id, bool ends_former) {
    auto stop = std::make_shared<std::atomic<bool>>(false);
    if (!id.empty()) {
      const auto searches = by_id_.lock();
      Stop& known = (*searches)[id];
      if (known && ends_former) *known = true;
      known = stop;
    }
    return std::make_unique<Entry>(*this, id, std::move(stop));
  }

  void stop(const std::string& id) {
    const auto searches = by_id_.lock();
    if (const auto found = searches->find(id); found != searches->end()) *found->second = true;
  }

 private:
  Guarded<std::map<std::string, Stop>> by_id_;
};

}  // namespace brask
