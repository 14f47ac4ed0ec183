#include "launcher/status_messages.h"

#include <algorithm>
#include <span>

#include "formats/adapters.h"
#include "host/bytes.h"
#include "host/clock.h"
#include "host/paths.h"
#include "host/texts.h"
#include "launcher/card_settings.h"

namespace weft::launcher {
namespace {

constexpr size_t kNameSize = 34, kPathSize = 264, kAuditSize = 262;

uint32_t Clamped(int64_t value) {
    return static_cast<uint32_t>(std::clamp(value, int64_t{0}, int64_t{UINT32_MAX}));
}

/// A message that grows field by field.
class Message {
  public:
    Message() = default;
    /// An answer, whose header is completed in the end.
    Message(StatusRequest request, uint32_t uptime) { Words({0, static_cast<uint32_t>(request), 0, uptime}); }

    Message& Words(std::initializer_list<uint32_t> words) {
        for (const uint32_t word : words) AppendBe(bytes_, word);
        return *this;
    }
    Message& Half(uint16_t value) {
        AppendBe(bytes_, value);
        return *this;
    }
    Message& Text(std::string_view text, size_t size) {
        const std::string_view cut = CutText(text, size - 1);
        bytes_.append(cut).append(size - cut.size(), '\0');
        return *this;
    }
    Message& Append(std::string_view bytes) {
        bytes_ += bytes;
        return *this;
    }
    std::string Take() { return std::move(bytes_); }
    std::string Answer(size_t count) {
        constexpr size_t kCount = 8;
        StoreBe32(bytes_.data(), static_cast<uint32_t>(bytes_.size()));
        StoreBe32(bytes_.data() + kCount, static_cast<uint32_t>(count));
        return Take();
    }

  private:
    std::string bytes_;
};

void AppendCard(Message& message, bool flag, uint16_t adapter, std::string_view text) {
    constexpr size_t kAdapterSize = 11, kTextSize = 261, kReserved = 3;
    message.Append(std::string_view(flag ? "\1" : "\0", 1));
    message.Text(GetAdptString(adapter, AdapterText::ShortName), kAdapterSize);
    message.Text(ShownSource(adapter, text), kTextSize).Append(std::string(kReserved, '\0'));
}

void AppendFailure(Message& message, const FailureRecord& failure) {
    message.Words({failure.watch, static_cast<uint32_t>(failure.instance), Clamped(failure.started)});
    message.Half(failure.code).Half(failure.card).Words({static_cast<uint32_t>(failure.cardStatus)});
}

uint32_t InputsOf(const std::vector<CARDINFO>& cards) {
    return static_cast<uint32_t>(
        std::ranges::count_if(cards, [](const CARDINFO& card) { return (card.byFlag & CARD_INPUT) != 0; }));
}

}  // namespace

// -------------------------------------------------------------------------------------------------------------- status

StatusWords WordsOf(const Figures& figures, int64_t now) {
    constexpr uint32_t kPlaceOfFailure = 3;  // a run's thread could not be started
    const bool hasFailed = figures.state == State::Failed;
    return {kStatusWords * sizeof(uint32_t),
            0,
            1,
            Clamped(now - figures.started),
            figures.begun,
            figures.running,
            figures.failed,
            Clamped(figures.succeededTime / kNanosecondsPerSecond),
            Clamped(figures.failedTime / kNanosecondsPerSecond),
            Clamped(figures.started),
            figures.waiting,
            figures.waitingForResources,
            figures.watches,
            0,
            figures.mostWaiting,
            0,
            static_cast<uint32_t>(figures.state),
            hasFailed ? kPlaceOfFailure : 0,
            hasFailed ? static_cast<uint32_t>(figures.failure) : 0,
            0,
            0,
            0,
            0,
            0,
            0,
            0,
            0,
            0,
            0,
            0,
            figures.functionFailures};
}

std::string StatusMessage(const StatusWords& words) {
    Message message;
    for (const uint32_t word : words) message.Words({word});
    return message.Take();
}

std::string WatchesMessage(const Watches& watches, uint32_t uptime) {
    Message message(StatusRequest::Watches, uptime);
    for (const std::unique_ptr<Watch>& watch : watches) {
        const WatchDefinition& definition = watch->Definition();
        const uint32_t inputs = definition.InputCount();
        message.Words({watch->Index()}).Text(watch->System(), kNameSize).Text(definition.component, kNameSize);
        message.Text(definition.map, kPathSize).Text(watch->SystemFile(), kPathSize);
        message.Words({definition.schedule.interval, static_cast<uint32_t>(definition.schedule.unit), inputs,
                       static_cast<uint32_t>(definition.cards.size()) - inputs});
        for (const WatchedCard& card : definition.cards) AppendCard(message, card.triggers, card.adapter, card.text);
    }
    return message.Answer(watches.size());
}

std::string FailuresMessage(const std::vector<FailureRecord>& failures, uint32_t uptime) {
    Message message(StatusRequest::Failures, uptime);
    for (const FailureRecord& failure : failures) AppendFailure(message, failure);
    return message.Answer(failures.size());
}

std::string RunningMapsMessage(const std::vector<RunningMap>& maps, uint32_t uptime) {
    Message message(StatusRequest::RunningMaps, uptime);
    for (const RunningMap& map : maps) {
        const uint32_t inputs = InputsOf(map.run.cards);
        message.Words({map.run.watch->Index(), static_cast<uint32_t>(map.run.instance),
                       static_cast<uint32_t>(map.phase), map.card, inputs,
                       static_cast<uint32_t>(map.run.cards.size()) - inputs});
        message.Text(map.called, kNameSize).Text(map.run.auditFile, kAuditSize);
        for (const CARDINFO& card : map.run.cards)
            AppendCard(message, false, card.wIOType, TextView(card.szFileName, sizeof card.szFileName));
    }
    return message.Answer(maps.size());
}

std::string WaitingRunsMessage(const Watches& watches, uint32_t uptime) {
    Message message(StatusRequest::WaitingRuns, uptime);
    size_t count = 0;
    for (const std::unique_ptr<Watch>& watch : watches) {
        const WatchDefinition& definition = watch->Definition();
        const uint32_t inputs = definition.InputCount();
        const std::lock_guard guard(watch->lock);
        if (!watch->waiting) continue;
        watch->waiting->ForEach([&](const WaitingRun& run) {
            ++count;
            message.Words({watch->Index(), 0, inputs, static_cast<uint32_t>(definition.cards.size()) - inputs, 0, 0});
            for (size_t i = 0; i < definition.cards.size(); ++i)
                AppendCard(message, i < inputs && run.inputs[i].isMissing, definition.cards[i].adapter,
                           TextOfCard(definition, i, run).value_or(""));
        });
    }
    return message.Answer(count);
}

std::string FunctionFailuresMessage(const std::vector<FunctionFailure>& failures, uint32_t uptime) {
    Message message(StatusRequest::FunctionFailures, uptime);
    for (const FunctionFailure& failure : failures) {
        message.Words({failure.watch, static_cast<uint32_t>(failure.instance), static_cast<uint32_t>(failure.kind),
                       static_cast<uint32_t>(failure.code)});
        message.Half(1).Text(failure.name, kNameSize);
    }
    return message.Answer(failures.size());
}

std::string LimitsMessage(const Settings& settings, size_t watches, uint32_t uptime) {
    Message message(StatusRequest::Limits, uptime);
    message.Words({settings.MostRunsOf(watches), settings.mostRunsOfWatch, settings.pendingHigh, settings.pendingLow});
    return message.Answer(1);
}

std::string ThresholdSetMessage() {
    constexpr uint32_t kLength = 18;
    return Message()
        .Words({kLength, UINT32_MAX, static_cast<uint32_t>(StatusRequest::SetThreshold), 0})
        .Append("OK")
        .Take();
}

std::string ThresholdNotice(uint32_t threshold, uint32_t value) {
    constexpr uint32_t kLength = 16;
    return Message().Words({kLength, static_cast<uint32_t>(StatusNotice::Threshold), threshold, value}).Take();
}

std::string StateNotice(State state) {
    constexpr uint32_t kLength = 12;
    return Message().Words({kLength, static_cast<uint32_t>(StatusNotice::State), static_cast<uint32_t>(state)}).Take();
}

std::string FailureNotice(const FailureRecord& failure) {
    constexpr uint32_t kLength = 36;
    Message message;
    message.Words({kLength, static_cast<uint32_t>(StatusNotice::Failure), 1, 0});
    AppendFailure(message, failure);
    return message.Take();
}

// ------------------------------------------------------------------------------------------------------------- monitor

namespace {

enum MonitorKind : char { kRunBegins = 1, kRunEnds = 2, kStart = 3 };

std::string MonitorMessage(MonitorKind kind, uint32_t value, uint32_t length, std::string_view data) {
    return Message().Append(std::string{kind, '\0'}).Words({value, length}).Append(data).Take();
}

/// The record without what must not leave the house: passwords, and what lies behind the end of a text.
std::string WireRecord(const CARDINFO& card) {
    std::string record(reinterpret_cast<const char*>(&card), CARDINFO_WIRE_SIZE);
    const auto put = [&record, &card](const auto& field, std::string_view text) {
        char* place = record.data() + (reinterpret_cast<const char*>(&field) - reinterpret_cast<const char*>(&card));
        std::fill_n(place, sizeof field, '\0');
        CopyText(place, sizeof field, text);
    };
    put(card.szCardName, TextView(card.szCardName, sizeof card.szCardName));
    put(card.szFileName, ShownSource(card.wIOType, TextView(card.szFileName, sizeof card.szFileName)));
    put(card.szBackupFile, TextView(card.szBackupFile, sizeof card.szBackupFile));
    put(card.szMetaDataLocation, GetAdptMaskedCmd(TextView(card.szMetaDataLocation, sizeof card.szMetaDataLocation)));
    put(card.szRootTypeName, TextView(card.szRootTypeName, sizeof card.szRootTypeName));
    put(card.szXmlNameSpace, TextView(card.szXmlNameSpace, sizeof card.szXmlNameSpace));
    StoreBe16(record.data(), card.wCard);
    StoreBe16(record.data() + offsetof(CARDINFO, wIOType), card.wIOType);
    return record;
}

}  // namespace

std::string RunBeginsMessage(const RunRecord& run) {
    constexpr size_t kAuditName = 260;
    const std::string data =
        Message()
            .Words({Clamped(run.started), run.watch->Index(), run.numberInWatch, static_cast<uint32_t>(run.instance),
                    static_cast<uint32_t>(run.instance), run.startTick, run.watch->Definition().options.dwFailFlags})
            .Text(run.auditFile, kAuditName)
            .Take();
    return MonitorMessage(kRunBegins, 0, static_cast<uint32_t>(data.size()), data);
}

std::string RunEndsMessage(const RunRecord& run) {
    // Of each card time and size lie in a block of 20 bytes, which in the first card also tells of the run.
    constexpr size_t kMostCards = 50, kBlock = 2089, kBlockEnd = 2112;
    std::string data;
    // A run that came to nothing has a card that is none.
    const CARDINFO none{.wCard = UINT16_MAX};
    const std::span<const CARDINFO> cards = run.cards.empty() ? std::span(&none, 1) : std::span(run.cards);
    const size_t count = std::min(cards.size(), kMostCards);
    for (size_t i = 0; i < count; ++i) {
        std::string record = WireRecord(cards[i]);
        const RunEndCard end = i < run.ends.size() ? run.ends[i] : RunEndCard{};
        Message block;
        block.Words({end.dwTime, end.dwBytes});
        if (i == 0)
            block.Words({static_cast<uint32_t>(run.instance), run.endTick})
                .Half(static_cast<uint16_t>(run.watch->Index()))
                .Half(static_cast<uint16_t>(run.code));
        std::string bytes = block.Take();
        bytes.resize(kBlockEnd - kBlock);
        data += record.replace(kBlock, bytes.size(), bytes);
    }
    return MonitorMessage(kRunEnds, static_cast<uint32_t>(count), static_cast<uint32_t>(data.size()), data);
}

std::string StartMessage(const Watches& watches, uint32_t startTick, uint32_t tick) {
    std::string text = std::to_string(watches.size());
    for (const std::unique_ptr<Watch>& watch : watches) {
        const WatchDefinition& definition = watch->Definition();
        text += FormatTemplate("\a%s\a%s\a%d", definition.map, definition.component, definition.cards.size());
    }
    text += '\0';
    const std::string data = Message().Words({tick}).Append(text).Take();
    return MonitorMessage(kStart, startTick, static_cast<uint32_t>(text.size()), data);
}

// ------------------------------------------------------------------------------------------------------------- control

std::string AdapterTraceRecord(uint32_t watch, const AdapterTrace& trace) {
    return Message()
        .Words({watch})
        .Append(std::string{static_cast<char>(trace.mode), static_cast<char>(trace.second)})
        .Text(trace.file, kAuditSize)
        .Take();
}

AdapterTrace ReadAdapterTrace(std::string_view record) {
    constexpr size_t kMode = 4, kFile = 6;
    const std::string_view field = record.substr(kFile);
    std::string_view file = field.substr(0, field.find('\0'));
    while (file.starts_with(' ')) file.remove_prefix(1);
    while (file.ends_with(' ')) file.remove_suffix(1);
    return {static_cast<uint8_t>(record[kMode]), static_cast<uint8_t>(record[kMode + 1]), std::string(file)};
}

}  // namespace weft::launcher
