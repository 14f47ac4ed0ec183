// One watch and what the sessions of the three ports need, without a Launcher.

#pragma once

#include <string>
#include <vector>

#include "host/bytes.h"
#include "launcher/sessions.h"

namespace weft::test {

/// Numbers as they are sent.
inline std::string Words(std::initializer_list<uint32_t> words) {
    std::string bytes;
    for (const uint32_t word : words) AppendBe(bytes, word);
    return bytes;
}

class StatusFixture {
  protected:
    StatusFixture() {
        WatchDefinition watch;
        watch.map = "/maps/a.qmc";
        watch.component = "MakeA";
        watch.cards = {{.isInput = true,
                        .adapter = CARD_ADAPTER_FIRST_BY_NUMBER,
                        .text = "-URL http://me:secret@there",
                        .triggers = true},
                       {.text = "/out/*"}};
        watches.push_back(std::make_unique<launcher::Watch>(0, "Sales", "/s.qsl", watch));
    }

    launcher::Settings settings{{}};
    launcher::Watches watches;
    launcher::Statistics statistics;
    std::vector<launcher::Request> asked;
    launcher::StatusSources sources{.settings = settings,
                                    .watches = watches,
                                    .statistics = statistics,
                                    .complete = [](launcher::StatusWords&) {},
                                    .details = [](uint32_t, uint32_t) { return std::string(); },
                                    .ask = [this](launcher::Request request) { asked.push_back(request); },
                                    .tick = [] { return 9u; },
                                    .startTick = 5};
};

}  // namespace weft::test
