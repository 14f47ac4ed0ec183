// Sessions with a Sybase server. What lies behind this header is all that knows the server's client library.
//
//     SybaseClient client(trace);
//     if (const int code = client.Connect({"SRV1", "ann", "secret"})) return code;
//     client.Run("use shop");
//     if (client.Query("select id, name from orders") == 0)
//         while (client.Next(row) == 0) ...
//
// One thing at a time: a command gives up the rows that the one before has not fetched.

#pragma once

#include <chrono>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "adapters/db/framework/driver.h"

namespace weft::db {

/// Types of values as the client library numbers them.
enum class WireType : int16_t {
    Char = 0,
    Binary = 1,
    LongChar = 2,
    LongBinary = 3,
    Text = 4,
    Image = 5,
    TinyInt = 6,
    SmallInt = 7,
    Int = 8,
    Real = 9,
    Float = 10,
    Bit = 11,
    DateTime = 12,
    SmallDateTime = 13,
    Money = 14,
    SmallMoney = 15,
    Numeric = 16,
    Decimal = 17,
    VarChar = 18,
    VarBinary = 19,
    Date = 27,
    BigInt = 30,
};

struct SybaseLogin {
    std::string server, user, password;
    int attempts = 0;  ///< after the first one
    std::chrono::seconds interval{};
    std::chrono::seconds time{};  ///< for the server to let the session in; 0: the usual
};

/// A column of a result.
struct SybaseItem {
    std::string name;
    WireType type{};
    int userType = 0, longest = 0, precision = 0, scale = 0;
    bool isNullable = true, isIdentity = false, isTimestamp = false;

    bool IsLong() const { return type == WireType::Text || type == WireType::Image; }
};

/// Of a call. What is passed back replaces the value.
struct SybaseParameter {
    std::string name;
    WireType type{};
    int longest = 0, precision = 0, scale = 0;
    bool isOutput = false;
    Value value;
};

/// How a command ended that was read to its end.
struct SybaseReply {
    int code = 0;               ///< the first failure
    std::optional<int> status;  ///< what a procedure returned
    std::vector<Row> rows;      ///< of the first result
};

class SybaseClient {
  public:
    /// `trace` and `stops` live until Mute.
    SybaseClient(const RunTrace& trace, StopListener& stops);
    ~SybaseClient();
    void Mute();

    int Connect(const SybaseLogin& login);
    bool IsAlive() const;

    SybaseReply Run(const std::string& sql);
    SybaseReply Call(const std::string& procedure, std::span<SybaseParameter> parameters);

    /// Goes on to the first result with rows; there may be none, and no items.
    int Query(const std::string& sql);
    const std::vector<SybaseItem>& Items() const { return items_; }
    /// All values but the long ones.
    int Next(Row& row);
    int ReadPiece(size_t item, std::string& piece, bool& isNull, bool& goesOn);
    /// Gives up what has not been fetched.
    void Cancel();

    /// The server's words on the worst that happened since the last command began.
    std::string Why() const;
    /// The server's number of that; 0: it has none.
    int WhyNumber() const;
    std::string ServerName() const;
    std::string Version() const;
    long PacketSize() const;

    struct Session;

  private:
    struct Cells;

    int Send(int kind, const std::string& text, std::span<const SybaseParameter> parameters = {});
    int AddParameter(const SybaseParameter& parameter);
    void ReadItems();
    int Bind();
    int ReadRows(std::vector<Row>& rows);
    void Finish(SybaseReply& reply, std::span<SybaseParameter> parameters);
    int Follow(int result, SybaseReply& reply, std::span<SybaseParameter> parameters);

    const RunTrace* trace_;
    StopListener* stops_;
    std::shared_ptr<Session> session_;
    std::unique_ptr<Cells> cells_;
    std::vector<SybaseItem> items_;
    bool hasRows_ = false;       ///< of a query, still to be fetched
    size_t pieceOf_ = SIZE_MAX;  ///< the item that is being read by pieces
    uint64_t piecesWhole_ = 0, piecesRead_ = 0;
};

}  // namespace weft::db
