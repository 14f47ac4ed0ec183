// nginx with pages for all that the adapter must cope with, plain and with TLS.
#pragma once

#include <gtest/gtest.h>

#include <filesystem>
#include <string>

#include "host/files.h"
#include "host/sockets.h"
#include "tests/host/scratch_folder.h"
#include "tests/support/test_server.h"

namespace weft::test {

// Runs a real nginx in a scratch folder and hands out the addresses and files that a test needs.
// TestServer gets its command line from Command, which is told the plain port, makes the
// certificate, picks the TLS port and writes the configuration. The relative paths in there lie in
// the same folder, so that Log, File and Certificate lead to what the server itself reads and
// writes.
class WebServer {
  public:
    WebServer() : server_([this](uint16_t port) { return Command(port); }, folder_.Path()) {
        EXPECT_TRUE(server_) << ReadTextFile(folder_ / "log").value_or("");
    }

    /// Without and with TLS, for a path that begins with "/".
    std::string Url(const std::string& path) const { return "http://127.0.0.1:" + server_.PortText() + path; }
    std::string SecureUrl(const std::string& path) const { return "https://localhost:" + SecurePortText() + path; }
    std::string SecurePortText() const { return std::to_string(securePort_); }
    std::string PortText() const { return server_.PortText(); }
    /// The server's own certificate, which is its authority, and its key.
    std::string Certificate() const { return folder_ / "cert.pem"; }
    std::string Key() const { return folder_ / "key.pem"; }
    /// What lies below "/files/".
    std::string File(const std::string& name) const { return folder_ / ("files/" + name); }
    std::string Log() const { return ReadTextFile(folder_ / "requests").value_or(""); }

  private:
    std::vector<std::string> Command(uint16_t port) {
        std::filesystem::create_directories(folder_ / "files");
        // A further call keeps the pair, so that a certificate already handed out still fits.
        if (!FileExists(Certificate())) {
            // Signed with its own key, so a client can be given it as the authority. With -nodes
            // the key has no passphrase, for which nginx would otherwise ask at its start.
            RunCommand({"openssl", "req", "-x509", "-newkey", "rsa:2048", "-nodes", "-subj", "/CN=localhost", "-addext",
                        "subjectAltName=DNS:localhost", "-keyout", Key(), "-out", Certificate()});
        }
        securePort_ = FreePort();
        // Other servers may take "localhost" for this address alone.
        const std::string alsoAt6 = Listener("::1", 0) ? FormatTemplate("listen [::1]:%d ssl;", securePort_) : "";
        // The arguments fill the placeholders in order: plain port, TLS port, the line for ::1 or
        // nothing where that address cannot be had, and the TLS port again for /only/tls. /loop
        // leads to itself, while /far leads to /farx and that to /farxx, so no address comes
        // twice. A client certificate is optional; without one, /who answers with an empty body.
        WriteFileSafely(folder_ / "conf", FormatTemplate(R"(
load_module /usr/lib/nginx/modules/ngx_http_echo_module.so;
daemon off;
master_process off;
pid pid;
error_log log;
events {}
http {
    access_log requests;
    client_body_temp_path body;
    proxy_temp_path a; fastcgi_temp_path b; uwsgi_temp_path c; scgi_temp_path d;
    client_max_body_size 0;
    absolute_redirect off;
    server {
        listen 127.0.0.1:%d;
        listen 127.0.0.1:%d ssl;
        %s
        ssl_certificate cert.pem;
        ssl_certificate_key key.pem;
        ssl_client_certificate cert.pem;
        ssl_verify_client optional;
        location /files/ { root .; dav_methods PUT DELETE; }
        location /seen { echo_read_request_body; echo -n $echo_client_request_headers; echo; echo_request_body; }
        location /back { echo_read_request_body; echo_request_body; }
        location /who { return 200 $ssl_client_s_dn; }
        location /nothing { return 204; }
        location /unchanged { return 304; }
        location /bad { return 500 "it broke"; }
        location /for-good { return 301 /seen; }
        location /elsewhere { return 302 /seen; }
        location /again { return 307 /seen; }
        location /sub/page { return 302 $scheme://$http_host/sub/x/../other?a=b; }
        location /sub/other { return 200 "$request_uri"; }
        location /loop { return 302 /loop; }
        location ~ ^/far(.*)$ { return 302 /far$1x; }
        location /away { return 302 http://localhost:$server_port/seen; }
        location /file { return 302 file:///etc/passwd; }
        location /only/tls { if ($scheme = http) { return 302 https://localhost:%d$request_uri; }
                             echo_read_request_body; echo $request_method; echo_request_body; }
        location /sets { add_header Set-Cookie "a=1; Path=/"; add_header Set-Cookie "b=2; HttpOnly";
                         add_header X-Session-Id s-17; return 200 set; }
        location /enter { add_header Set-Cookie "a=; Max-Age=0" always; add_header Set-Cookie "c=3; Max-Age=60" always;
                          add_header Set-Cookie "sid=77" always; return 302 /seen; }
        location /inner { return 200 "A: 1\r\nB: 2\r\n\r\nC: 3\r\n\r\nbody"; }
    }
}
)",
                                                         port, securePort_, alsoAt6, securePort_));
        // The name conf is looked up below the folder given with -p.
        return {"/usr/sbin/nginx", "-p", folder_.Path(), "-c", "conf"};
    }

    // Stands before server_, which is given its path when it is made, and so also outlives it.
    ScratchFolder folder_;
    uint16_t securePort_ = 0;
    TestServer server_;
};

}  // namespace weft::test
