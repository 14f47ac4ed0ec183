#include "engine/drive/slices.h"

#include <algorithm>
#include <cstring>
#include <mutex>
#include <span>
#include <vector>

#include "engine/base/ordered_work.h"
#include "engine/drive/document_frame.h"
#include "engine/exits/services.h"
#include "engine/findings/invalid_objects.h"
#include "engine/input/validator.h"
#include "engine/output/output_plan.h"
#include "engine/rules/state.h"
#include "formats/adapters.h"

namespace weft::engine {
namespace {

/// What is wrong in a card, gathered from its slices.
struct Faults {
    struct Fault {
        uint32_t offset;
        std::string text;
    };

    enum class Show : uint8_t {
        First,  ///< a few of them
        Once,   ///< ... and the same text of one place only
        Last,   ///< ... and what ends the card
    };
    void Add(const Faults& more, uint32_t offset, Show show, size_t most = kHandful) {
        for (const Fault& fault : more.first) {
            const bool isTold = show == Show::Once && std::ranges::find(first, fault.text, &Fault::text) != first.end();
            const bool hasRoom = first.size() < most || (show == Show::Last && &fault == &more.first.back());
            if (hasRoom && !isTold) first.push_back({fault.offset + offset, fault.text});
        }
        count += more.count;
    }
    void Take(std::span<const NotedObject> some, uint32_t ofHowMany) {
        for (const NotedObject& object : some) first.push_back({object.dwOffset, object.lpszText});
        count += ofHowMany;
    }
    void Tell(Run& run, Card& card, decltype(MapEnvironment::losses) tell) const {
        if (count == 0 || !tell) return;
        std::vector<NotedObject> shown;
        for (const Fault& fault : first) shown.push_back({fault.offset, fault.text.c_str()});
        tell(run.environment.Slots().user, card.data.File().Handle(), shown.data(), static_cast<uint32_t>(shown.size()),
             count);
    }

    static constexpr size_t kHandful = 5;
    std::vector<Fault> first;
    uint32_t count = 0;
};

/// Bytes of an input card, one part after the other.
class PartBytes {
  public:
    /// Room for so many, to be filled.
    char* Room(uint32_t size) {
        if (capacity_ < size) {
            capacity_ = size + size / 8;
            // Written to at once: a system call that meets new memory lets all threads wait for each other.
            bytes_ = std::make_unique<char[]>(capacity_ + CardData::kBehind);
        }
        return bytes_.get();
    }

  private:
    std::unique_ptr<char[]> bytes_;
    uint32_t capacity_ = 0;
};

/// A part of the card, and what has come of it.
struct Slice {
    uint64_t start = 0;
    uint32_t size = 0;
    uint32_t whole = 0;  // ... with what frames a document,
    uint32_t front = 0;  // and how much of that stands in front
    bool isLast = false;
    PartBytes bytes;      // where only the caller's thread can read them
    bool isRead = false;  // whole

    /// What shows that the card as a whole has the same there.
    enum class Ending : uint8_t {
        Open,    ///< nothing: what follows may have a say in it
        Record,  ///< the next slice begins with a record for certain
        Card,    ///< all is read that the card can hold, whatever follows
    };
    Ending ending = Ending::Open;
    bool hasRecord = false;  // one that is valid
    uint32_t consumed = 0;
    CardCodes codes;
    enum { kOfInput, kOfOutput, kLosses, kKinds };
    Faults faults[kKinds];
    uint32_t wrongRecords = 0;
    Remarks remarks;
    uint32_t found = 0, built = 0;  // objects
    std::string output;
};

/// One part of the card after the other, as if each were the whole. What it needs for one stays for the next.
class SliceRun {
  public:
    SliceRun(const Run& whole, const RunSettings& settings, const RuleState& rules, const Stages& stages)
        : stages_(stages), run_(whole.map, slots_, settings) {
        slots_.user = this;
        slots_.mostInvalidObjects = whole.environment.Slots().mostInvalidObjects;
        slots_.documentHook = whole.environment.Slots().documentHook;
        slots_.invalidObjects = [](void* user, int32_t, const NotedObject* first, uint32_t shown, uint32_t count) {
            SliceRun& self = *static_cast<SliceRun*>(user);
            const auto kind = self.run_.status.bInput ? Slice::kOfInput : Slice::kOfOutput;
            self.slice_->faults[kind].Take({first, shown}, count);
        };
        slots_.wrongRecords = [](void* user, int32_t, uint32_t count) {
            static_cast<SliceRun*>(user)->slice_->wrongRecords += count;
        };
        slots_.losses = [](void* user, int32_t, const NotedObject* first, uint32_t shown, uint32_t count) {
            static_cast<SliceRun*>(user)->slice_->faults[Slice::kLosses].Take({first, shown}, count);
        };
        run_.sources = whole.sources;
        for (size_t i = 0; i < whole.cards.size(); ++i)
            if (whole.cards[i] && whole.cards[i]->isShared) run_.cards[i] = whole.cards[i];
        run_.rules = std::make_shared<RuleState>(run_, rules);
        if (run_.map.output->Slices().IsDocument()) ServicesOf(run_).Table()->dwMap = whole.services->Table()->dwMap;
    }
    ~SliceRun() {
        if (run_.services) run_.services->NotifyExits(slots_.documentHook, nullptr);
    }
    SliceRun(const SliceRun&) = delete;
    SliceRun& operator=(const SliceRun&) = delete;

    /// For parts that the thread which works on them can read itself.
    PartBytes bytes;

    /// `input` are the slice's bytes. False when it was left in the middle, and can do no other.
    bool Do(Slice& slice, char* input) {
        bool isUsable = true;
        slice_ = &slice;
        for (Faults& some : slice.faults) some = {};
        slice.wrongRecords = 0;
        run_.status.dwObjectsFound = run_.status.dwObjectsBuilt = 0;
        run_.rules->errorTexts.clear();
        slice.remarks.Clear();
        const RemarksOfThread listening(slice.remarks);
        try {
            slice.ending = Build(slice, input);
        } catch (...) {
            isUsable = false;  // whoever reads the card as a whole meets it again, and tells
        }
        slice.found = run_.status.dwObjectsFound;
        slice.built = run_.status.dwObjectsBuilt;
        return isUsable;
    }

  private:
    Slice::Ending Build(Slice& slice, char* bytes) {
        Card& input = Begin(run_.map.output->Slices().Card());
        std::memset(bytes + slice.whole, 0, CardData::kBehind);
        input.data.Lend(bytes, slice.whole);
        slice.codes.input = stages_.validateInput(run_, input);
        const Slice::Ending ending = EndingOf(input);
        if (ending == Slice::Ending::Open) return ending;
        input.data.ForgetEnd();
        Told(input, slice.codes.input);
        const std::vector<Faults::Fault>& faults = slice.faults[Slice::kOfInput].first;
        if (!faults.empty() && faults.front().offset < slice.front) return Slice::Ending::Open;  // in every slice
        if (input.data.WasEndMet() && !slice.isLast) return Slice::Ending::Open;  // the texts would not be the same
        slice.consumed = input.consumed - (slice.whole - slice.size);
        slice.hasRecord = HasRecord(input);
        slice.codes.output = kMapCompleted;
        slice.output.clear();
        if (!slice.hasRecord) return ending;  // the rule would be asked all the same, as for a card without any
        Card& output = Begin(run_.map.file.Maps()[0].firstOutput);
        output.data.BeginBurst(0);
        slice.codes.output = Told(output, stages_.buildOutput(run_, output));
        const std::string_view built = output.data.Gathered();
        if (slice.output.capacity() < built.size()) slice.output.reserve(built.size() + built.size() / 4);
        slice.output = built;
        const bool isRight = RunCodeSeverity(slice.codes.output) < Severity::Error && run_.Noted() == kMapCompleted;
        return isRight ? ending : Slice::Ending::Open;
    }

    bool HasRecord(Card& card) const {
        const SlicePlan& plan = run_.map.output->Slices();
        const int level = card.root ? card.objects.Get(card.root).level + plan.Depth() : 0;
        for (ObjectRef ref = card.objects.First(plan.Record()); ref; ref = card.objects.Next(ref)) {
            const Object record = card.objects.Get(ref);
            if (record.level == level && !record.IsInvalid()) return true;
        }
        return false;
    }

    Card& Begin(CardId index) {
        std::shared_ptr<Card>& card = run_.cards[index];
        const CardRecord& record = run_.map.file.Cards()[index];
        run_.BeginPhase(record.IsInput());
        if (!card) {
            card = std::make_shared<Card>(index, record, run_.pages, run_.map.file.Types().size(),
                                          CardObjects::OpenWorkFile());
            card->number = 1;
            card->source = run_.sources[index];
        }
        card->objects.Clear();
        card->root = {};
        return *card;
    }
    RunCode Told(Card& card, RunCode code) {
        if (code != kMapCompleted) TellInvalidObjects(run_, card);
        return code;
    }
    Slice::Ending EndingOf(Card& card) const {
        using enum Slice::Ending;
        if (RunCodeSeverity(slice_->codes.input) >= Severity::Error || card.consumed == 0) return Open;
        const bool isAllRead = card.consumed == slice_->whole;
        if (run_.map.output->Slices().IsDocument()) return isAllRead && card.outsideFaults.count == 0 ? Record : Open;
        if (slice_->isLast) return isAllRead ? Record : Card;
        if (!isAllRead) return card.data.WasEndMet() ? Open : Card;
        if (slice_->codes.input == kMapCompleted) return Record;
        // What is wrong must have been understood without what follows.
        for (ObjectRef ref = card.objects.Before(card.root); ref; ref = card.objects.Before(ref)) {
            const Object object = card.objects.Get(ref);
            if (object.End() < card.settled) break;
            if (object.IsInvalid()) return Open;
        }
        return Record;
    }

    const Stages& stages_;
    MapEnvironment slots_{};
    Slice* slice_ = nullptr;
    Run run_;
};

/// As many as threads work at the same time. The latest used comes first: its memory is still near the processor.
class SliceRuns {
  public:
    template <class Make>
    std::unique_ptr<SliceRun> Take(const Make& make) {
        {
            const std::lock_guard guard(lock_);
            if (!idle_.empty()) {
                std::unique_ptr<SliceRun> run = std::move(idle_.back());
                idle_.pop_back();
                return run;
            }
        }
        return make();
    }
    void GiveBack(std::unique_ptr<SliceRun> run) {
        const std::lock_guard guard(lock_);
        idle_.push_back(std::move(run));
    }

  private:
    std::mutex lock_;
    std::vector<std::unique_ptr<SliceRun>> idle_;
};

/// The cards that are not cut, where rules look things up. All threads look at them, so they have to lie in memory.
class SearchedCards {
  public:
    SearchedCards(Run& run, const Stages& stages) : run_(run), stages_(stages) {
        for (const std::shared_ptr<Card>& card : run.cards)
            if (card && card->IsInput() && card->index != run.map.output->Slices().Card()) cards_.push_back(card.get());
    }
    /// Without Keep they are as if nobody had read them.
    ~SearchedCards() {
        if (isKept_) return;
        for (Card* card : cards_) {
            card->isShared = false;
            card->objects.Clear();
            card->root = {};
        }
    }
    SearchedCards(const SearchedCards&) = delete;
    SearchedCards& operator=(const SearchedCards&) = delete;

    uint64_t Size() const {
        uint64_t size = 0;
        for (Card* card : cards_) size += card->data.Size();
        return size;
    }
    /// False when one is too large, or something is wrong with it.
    bool Read() {
        const RemarksOfThread listening(remarks_);
        uint32_t left = run_.settings.mostLoaded;
        for (Card* card : cards_) {
            if (!card->data.LoadWhole(left)) return false;
            left -= card->data.Size();
            run_.pages.GrowAtOnce();
            if (stages_.validateInput(run_, *card) != kMapCompleted || !card->objects.Share()) return false;
            card->isShared = true;
        }
        return true;
    }
    void Keep() {
        isKept_ = true;
        if (Remarks* const ofRun = RemarksOfThread::Current()) ofRun->Add(remarks_);
    }

  private:
    Run& run_;
    const Stages& stages_;
    std::vector<Card*> cards_;
    Remarks remarks_;
    bool isKept_ = false;
};

/// How large slices are: some for each thread, unless beginning one costs more than it is worth.
class SliceSize {
  public:
    /// `all`: bytes of all input cards.
    SliceSize(uint32_t card, uint64_t all, size_t threads) {
        constexpr uint32_t kLeast = 16 * 1024, kMost = 128 * 1024, kForEach = 4;
        constexpr uint64_t kLeastOfAll = 4 * 1024 * 1024;
        const auto usual = std::clamp(static_cast<uint32_t>(card / (kForEach * threads)), kLeast, kMost);
        slice_ = static_cast<uint32_t>(PieceSize(all < kLeastOfAll ? 0 : usual));
    }

    bool IsWorthIt() const { return slice_ != 0; }
    uint32_t Slice() const { return slice_; }
    /// Where no record begins for long, or wrong ones hang on what follows: more would take too much memory.
    uint32_t MostTogether() const { return 8 * slice_; }

  private:
    uint32_t slice_;
};

/// Says where the next slice lies: from one record's beginning to another's.
class SliceCutter {
  public:
    SliceCutter(const SlicePlan& plan, const DocumentFrame& frame, EnvironmentFile& file, uint32_t size,
                SliceSize slices)
        : plan_(plan), frame_(frame), file_(file), size_(size), slices_(slices), next_(frame.before.size()) {}

    bool IsDone() const { return next_ == size_; }
    /// The first slice begins there.
    void Skip(size_t size) { next_ += size; }
    /// False at the card's end, and when no record begins for too long: a card without any must not fill the memory.
    bool Next(Slice& slice) {
        if (IsDone()) return false;
        const uint64_t start = next_;
        const uint64_t least = slices_.Slice();
        uint64_t end = size_;
        for (uint64_t wanted = least; start + wanted < size_; wanted *= 2) {
            if (wanted > slices_.MostTogether()) return false;
            if (const uint64_t found = LastStart(start, start + wanted)) {
                end = found;
                break;
            }
        }
        next_ = end;
        slice.start = start;
        slice.size = static_cast<uint32_t>(end - start);
        slice.isLast = IsDone();
        return true;
    }

  private:
    /// Between the two, looked for from behind; 0 when no record begins there.
    uint64_t LastStart(uint64_t start, uint64_t end) {
        constexpr uint64_t kLook = 4096;
        for (uint64_t look = kLook;; look *= 8) {
            const uint64_t from = end - std::min(look, end - start);
            text_.resize(end - from);
            if (file_.ReadAt(from, text_.data(), static_cast<uint32_t>(text_.size())) !=
                static_cast<int64_t>(text_.size()))
                return 0;
            if (const size_t at = plan_.IsDocument() ? frame_.LastStart(text_) : plan_.LastStart(text_))
                return from + at;
            if (from == start) return 0;
        }
    }

    const SlicePlan& plan_;
    const DocumentFrame& frame_;
    EnvironmentFile& file_;
    const uint64_t size_;
    const SliceSize slices_;
    uint64_t next_;
    std::string text_;
};

/// What the card as a whole has come to: the slices so far.
class SliceSum {
  public:
    /// `around`: objects of the input card that are found again in each slice, as they stand around the records.
    SliceSum(Run& run, Card& input, Card& output, uint32_t around)
        : run_(run), input_(input), output_(output), around_(around) {}

    void Add(const Slice& slice) {
        isWhole_ = slice.isLast || slice.ending == Slice::Ending::Card;
        hasRecord_ |= slice.hasRecord;
        codes_.input = static_cast<RunCode>(Graver(codes_.input, slice.codes.input));
        codes_.output = static_cast<RunCode>(Graver(codes_.output, slice.codes.output));
        const auto start = static_cast<uint32_t>(slice.start), begin = start - slice.front;
        const bool isCut = slice.ending == Slice::Ending::Card;
        const size_t most = MostInvalidTold(run_.environment.Slots());
        faults_[Slice::kOfInput].Add(slice.faults[Slice::kOfInput], begin,
                                     isCut ? Faults::Show::Last : Faults::Show::First, most);
        wrongRecords_ += slice.wrongRecords;
        const uint32_t written = output_.data.Written();
        faults_[Slice::kOfOutput].Add(slice.faults[Slice::kOfOutput], written, Faults::Show::First, most);
        faults_[Slice::kLosses].Add(slice.faults[Slice::kLosses], written, Faults::Show::Once);
        remarks_.Add(slice.remarks);
        output_.data.Append(slice.output);
        input_.consumed = start + slice.consumed;
        run_.status.bInput = 1;
        run_.CountObjects(slice.found - (hasFound_ ? std::min(around_, slice.found) : 0));
        run_.status.bInput = 0;
        run_.CountObjects(slice.built - (hasBuilt_ ? std::min(1u, slice.built) : 0));  // the card's own object
        hasFound_ = true;
        hasBuilt_ |= slice.built != 0;
    }
    bool IsWhole() const { return isWhole_ && hasRecord_; }
    CardCodes Tell() const {
        const MapEnvironment& slots = run_.environment.Slots();
        output_.data.Flush();  // who is told looks for the lines
        faults_[Slice::kOfInput].Tell(run_, input_, slots.invalidObjects);
        if (wrongRecords_ != 0 && slots.wrongRecords)
            slots.wrongRecords(slots.user, input_.data.File().Handle(), wrongRecords_);
        faults_[Slice::kOfOutput].Tell(run_, output_, slots.invalidObjects);
        faults_[Slice::kLosses].Tell(run_, output_, slots.losses);
        if (Remarks* const ofRun = RemarksOfThread::Current()) ofRun->Add(remarks_);
        return codes_;
    }

  private:
    Run& run_;
    Card &input_, &output_;
    const uint32_t around_;
    bool isWhole_ = false, hasRecord_ = false, hasFound_ = false, hasBuilt_ = false;
    CardCodes codes_;
    Faults faults_[Slice::kKinds];
    uint32_t wrongRecords_ = 0;
    Remarks remarks_;
};

/// Only where nothing but its own text has a say in the document. One in which the parser finds a fault is read again
/// as a whole.
bool MayCutDocument(const Run& run) {
    const CardId card = run.map.output->Slices().Card();
    const TypeRecord& type = run.map.file.Types()[run.map.file.Cards()[card].type];
    const CardSource& source = run.sources[card];
    return run.services && run.environment.Slots().documentHook && source.metadataLocation.empty() &&
           run.map.file.Text(Pool::Texts, type.typeString).empty() &&
           !AdptTestCondition(source.adapter, AdapterAbility::TellsParts);
}

/// Null when the document cannot be cut. Other cards need none.
std::optional<DocumentFrame> FrameOf(const Run& run, EnvironmentFile& file) {
    constexpr size_t kFarthest = 64 * 1024;
    const SlicePlan& plan = run.map.output->Slices();
    if (!plan.IsDocument()) return DocumentFrame{};
    std::string data(kFarthest, '\0');
    data.resize(static_cast<size_t>(std::max<int64_t>(file.ReadAt(0, data.data(), kFarthest), 0)));
    return FindFrame(data, plan.Elements());
}

/// The card that is cut, and the output card that comes of it.
class SlicedCard {
  public:
    SlicedCard(Run& run, const Stages& stages, const DocumentFrame& frame, const SliceSize& sizes)
        : run_(run),
          stages_(stages),
          frame_(frame),
          sizes_(sizes),
          isDocument_(run.map.output->Slices().IsDocument()),
          input_(*run.cards[run.map.output->Slices().Card()]),
          output_(run.Open(run.map.file.Maps()[0].firstOutput)),
          file_(input_.data.File()),
          settings_(run.settings),
          rules_(run.rules ? run.rules : std::make_shared<RuleState>(run)),
          cutter_(run.map.output->Slices(), frame, file_, input_.data.Size(), sizes) {
        if (isDocument_) ServicesOf(run).NoteXmlExit(false);  // what its parts leave with the map goes with it
        settings_.workPrefix.clear();
        settings_.isPart = true;
        rules_->shared = std::make_shared<SharedSearches>(run.threads);
        if (!run.map.texts.Utf8MarkOf(input_.record.type).empty() && input_.LookForMark())
            cutter_.Skip(input_.orderMark.size());
        char first = 0;
        readsAside_ = file_.ReadAside(0, &first, 1) == 1;
        sum_.emplace(run, input_, output_, isDocument_ ? CountFrame() : run.map.output->Slices().Depth());
    }

    /// False when what was written does not count.
    bool Build() {
        DoInOrder<Slice>(
            std::min<size_t>(run_.threads, input_.data.Size() / sizes_.Slice() + 1),
            [this](Slice& slice) { return Cut(slice); }, [this](Slice& slice) { Work(slice); },
            [this](Slice& slice) { return Take(slice); });
        run_.status.bInput = 1;
        if (!sum_->IsWhole()) output_.data.WillBeRepeated();
        return sum_->IsWhole();
    }
    CardCodes Tell() const { return sum_->Tell(); }

  private:
    bool Cut(Slice& slice) {
        if (!cutter_.Next(slice)) return false;
        if (const Remarks* const ofRun = RemarksOfThread::Current()) slice.remarks.waits.begins = ofRun->waits.begins;
        if (!readsAside_) Read(slice);
        return true;
    }

    void Read(Slice& slice) {
        slice.isRead = file_.ReadAt(slice.start, PutFrame(slice, slice.bytes), slice.size) == slice.size;
    }

    /// On any thread.
    void Work(Slice& slice) {
        auto part = runs_.Take([this] { return std::make_unique<SliceRun>(run_, settings_, *rules_, stages_); });
        PartBytes& bytes = readsAside_ ? part->bytes : slice.bytes;
        if (readsAside_) slice.isRead = file_.ReadAside(slice.start, PutFrame(slice, bytes), slice.size) == slice.size;
        slice.ending = Slice::Ending::Open;
        if (!slice.isRead || part->Do(slice, bytes.Room(slice.whole))) runs_.GiveBack(std::move(part));
    }

    /// Adds what came of a slice, in the order of the card. False when the next ones do not count.
    bool Take(Slice& slice) {
        if (open_ != 0) {
            slice.start -= open_;
            slice.size += open_;
            if (!readsAside_) Read(slice);
            Work(slice);
        }
        const bool isOpen = slice.ending == Slice::Ending::Open;
        open_ = isOpen ? slice.size : 0;
        if (isOpen) return !isDocument_ && open_ < sizes_.MostTogether();
        sum_->Add(slice);
        return slice.ending == Slice::Ending::Record;
    }

    /// Answers where the slice's own bytes go.
    char* PutFrame(Slice& slice, PartBytes& bytes) const {
        const std::string_view before = frame_.before, behind = slice.isLast ? std::string_view() : frame_.behind;
        slice.whole = static_cast<uint32_t>(before.size() + slice.size + behind.size());
        slice.front = static_cast<uint32_t>(before.size());
        char* const own = std::ranges::copy(before, bytes.Room(slice.whole)).out;
        std::ranges::copy(behind, own + slice.size);
        return own;
    }

    /// The objects of a document without records.
    uint32_t CountFrame() {
        Slice none;
        none.start = frame_.before.size();
        if (!readsAside_) Read(none);
        Work(none);
        return none.found;
    }

    Run& run_;
    const Stages& stages_;
    const DocumentFrame& frame_;
    const SliceSize sizes_;
    const bool isDocument_;
    Card &input_, &output_;
    EnvironmentFile& file_;
    RunSettings settings_;  ///< of the runs over slices
    const std::shared_ptr<RuleState> rules_;
    SliceCutter cutter_;
    SliceRuns runs_;
    bool readsAside_ = false;  ///< whoever works on a slice reads it, too
    std::optional<SliceSum> sum_;
    uint32_t open_ = 0;  ///< bytes of slices before the next one that do not stand for themselves
};

}  // namespace

bool WantsSlices(const Run& run) {
    const MapRecord& map = run.map.file.Maps()[0];
    const SlicePlan& plan = run.map.output->Slices();
    if (!plan.IsUsable() || !run.PassesRows() || run.settings.trace.summary || run.settings.stopOnError != 0 ||
        run.sources[map.firstOutput].appendsToTarget || (plan.IsDocument() && !MayCutDocument(run)))
        return false;
    for (const CardId card : map.Inputs()) {
        const CardSource& source = run.sources[card];
        if (source.inBursts || source.reusesWorkFile || run.map.file.Cards()[card].usesGetAndSet) return false;
    }
    return true;
}

std::optional<CardCodes> BuildInSlices(Run& run, const Stages& stages) {
    CardData& data = run.cards[run.map.output->Slices().Card()]->data;
    SearchedCards searched(run, stages);
    const SliceSize sizes(data.Size(), data.Size() + searched.Size(), run.threads);
    const std::optional<DocumentFrame> frame = sizes.IsWorthIt() ? FrameOf(run, data.File()) : std::nullopt;
    if (frame && searched.Read()) {
        SlicedCard card(run, stages, *frame, sizes);
        if (card.Build()) {
            searched.Keep();
            return card.Tell();
        }
    }
    run.status.dwObjectsFound = run.status.dwObjectsBuilt = 0;  // the whole card is read, and all is counted again
    return std::nullopt;
}

}  // namespace weft::engine
