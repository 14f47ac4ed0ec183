// What Java listeners hear of a run: the listeners are fields of the MMap object, read anew for each event.
#pragma once

#include "java/platformjni/natives/native.h"

namespace weft::binding {

void _qjpiJNIMapStatusProcedure(QPIOBJ* map, int event, int value1, int value2);
void _qjpiJNIMapDebugProcedure(QPIOBJ* map, int event, int i1, int i2, int i3, int i4, int i5, int i6,
                               const char* text1, const char* text2);
/// Beyond those of QPIMAPDEBUGPROC: the run is over.
inline constexpr int kDebuggerCloses = 6;

/// Around a run that Java started: what a listener throws first is thrown there when the run is over.
class ListenerFailure {
  public:
    explicit ListenerFailure(JNIEnv* env);
    ~ListenerFailure();
    ListenerFailure(const ListenerFailure&) = delete;

    /// False when nothing was thrown; else it is pending now.
    bool Rethrow();
    /// False when no Java code waits for this thread's run.
    static bool Keep(JNIEnv* env, jthrowable thrown);

  private:
    JNIEnv* const env_;
    ListenerFailure* const outer_;
    jthrowable first_ = nullptr;
};

}  // namespace weft::binding
