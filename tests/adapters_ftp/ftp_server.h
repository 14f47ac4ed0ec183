// FTP servers for tests, each with a folder of its own.

#pragma once

#include <gtest/gtest.h>

#include <chrono>
#include <filesystem>
#include <memory>
#include <string>
#include <vector>

#include "host/files.h"
#include "tests/host/scratch_folder.h"
#include "tests/support/test_server.h"

namespace weft::test {

class FtpServer {
  public:
    /// Anybody may read and write; `options` are lines of vsftpd's settings, such as "ssl_enable=YES\n".
    static FtpServer Open(const std::string& options = {}) {
        FtpServer server([options](uint16_t port, const std::string& folder, const std::string& settings) {
            const std::string text =
                "listen=YES\nbackground=NO\nlisten_address=127.0.0.1\nanonymous_enable=YES\nftp_username=ftp\n"
                "write_enable=YES\nanon_upload_enable=YES\nanon_mkdir_write_enable=YES\n"
                "anon_other_write_enable=YES\nanon_world_readable_only=NO\nanon_umask=022\nseccomp_sandbox=NO\n"
                "run_as_launching_user=YES\nallow_writeable_chroot=YES\nsecure_chroot_dir=" +
                folder + "\nanon_root=" + folder + "\nlisten_port=" + std::to_string(port) + "\n" + options;
            EXPECT_FALSE(WriteFileSafely(settings, text));
            return std::vector<std::string>{"/usr/sbin/vsftpd", settings};
        });
        server.root_ = server.folder_->Path();
        return server;
    }
    /// For anna with the password "geheim" alone; files with certain names fail once, see faulty_server.py.
    static FtpServer WithLogin() {
        return FtpServer([](uint16_t port, const std::string& folder, const std::string&) {
            return std::vector<std::string>{"/usr/bin/python3", WEFT_FAULTY_SERVER, std::to_string(port), folder};
        });
    }

    explicit operator bool() const { return static_cast<bool>(server_); }
    uint16_t Port() const { return server_.Port(); }
    /// Behind the scheme and the login: "127.0.0.1:2121/in/a.txt".
    std::string Place(const std::string& name) const { return "127.0.0.1:" + server_.PortText() + root_ + "/" + name; }

    /// All clients lose their connections.
    void Restart() { server_.Restart(); }

    void Write(const std::string& name, std::string_view text) {
        std::filesystem::create_directories(std::filesystem::path(*folder_ / name).parent_path());
        ASSERT_FALSE(WriteFileSafely(*folder_ / name, text));
        Rest(name);
    }
    /// It came a minute ago: what has just come is waited for.
    void Rest(const std::string& name) {
        std::filesystem::last_write_time(Path(name),
                                         std::filesystem::file_time_type::clock::now() - std::chrono::minutes(1));
    }
    std::string Path(const std::string& name) const { return *folder_ / name; }
    std::string Content(const std::string& name) const { return ReadTextFile(*folder_ / name).value_or("none"); }

  private:
    template <class Command>
    explicit FtpServer(const Command& command)
        : folder_(std::make_unique<ScratchFolder>()),
          settings_(std::make_unique<ScratchFolder>()),
          server_([command, folder = folder_->Path(), settings = *settings_ / "server.conf"](uint16_t port) {
              return command(port, folder, settings);
          }) {}

    std::unique_ptr<ScratchFolder> folder_, settings_;
    TestServer server_;
    std::string root_;  ///< as clients see it
};

}  // namespace weft::test
