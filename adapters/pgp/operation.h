// One piece of work for gpg: the program runs once, gets the passphrase and the data, and its result comes back.
#pragma once

#include <string>

#include "adapters/pgp/pgp_settings.h"
#include "host/child_process.h"

namespace weft::pgp {

struct Operation {
    const PgpSettings& settings;
    PgpTrace& trace;
    ChildSource input;  ///< null: gpg reads the settings' file
    ChildSink output;   ///< gets what gpg gives back, or its digest, also before it is known whether all went well
    std::string message = {};  ///< what gpg complained of

    PgpCode Run();

  private:
    PgpCode RunGpg(const ChildSink& sink);
    std::vector<std::string> Arguments(const std::string& program, const std::string& target) const;
    bool SendsPassphrase() const;
};

}  // namespace weft::pgp
