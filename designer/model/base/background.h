// Threads that answer an object of the window's thread, which may be gone by then.
//
//     InBackground(this, [login] { return ListFolder(login); }, [](Browser& browser, const Listing& listing) { ... });
#pragma once

#include <QObject>
#include <memory>
#include <mutex>
#include <thread>
#include <utility>

namespace weft::designer {

/// Takes calls for an object from any thread. It lives as long as somebody has a copy.
template <class Object>
class Mailbox {
  public:
    explicit Mailbox(Object* to) : known_(std::make_shared<Known>()) {
        known_->to = to;
        QObject::connect(to, &QObject::destroyed, [known = known_] {
            const std::lock_guard guard(known->lock);
            known->to = nullptr;
        });
    }
    /// `call(object)` comes on the object's thread, in the order of the posts; never once the object is gone.
    template <class Call>
    void Post(Call call) const {
        const std::lock_guard guard(known_->lock);
        if (!known_->to) return;
        QMetaObject::invokeMethod(
            known_->to, [to = known_->to, call = std::move(call)] { call(*to); }, Qt::QueuedConnection);
    }

  private:
    struct Known {
        std::mutex lock;
        Object* to = nullptr;
    };
    std::shared_ptr<Known> known_;
};

/// `work()` has a thread of its own and is never waited for; `then(object, result)` comes on the object's thread.
template <class Object, class Work, class Then>
void InBackground(Object* object, Work work, Then then) {
    std::thread([box = Mailbox(object), work = std::move(work), then = std::move(then)] {
        box.Post([then, result = work()](Object& to) { then(to, result); });
    }).detach();
}

}  // namespace weft::designer
