// This tests calls with the example page in headless Chromium.
#include "tests/broadcast/webrtc/host.h"
#include "tests/support/library_log.h"
#include "tests/support/paths.h"

#include <csignal>

namespace orva::test::webrtc {
namespace {

// Lets the test run expressions in the page: they come, and their results go, as private descriptions.
constexpr char RemoteControl[] = R"(<script>
async function obey({data}) {
  const {type, from, sdp} = JSON.parse(data);
  if (type !== 'private') return;
  const result = await (async () => eval(sdp))().catch(String);
  send({type, to: from, sdp: JSON.stringify(result ?? null)});
}
room.addEventListener('message', obey);
const joinAsBefore = join;
join = () => (joinAsBefore(), room.addEventListener('message', obey));
async function stats(type, kind) {
  const all = await call.link.getStats();
  return [...all.values()].filter(each => each.type === type && each.kind === kind)
      .map(each => ({...each, codec: all.get(each.codecId)?.mimeType}));
}
const incoming = kind => stats('inbound-rtp', kind);
// Returns the number in the frame that each screen shows.
const shownNumbers = () => [...screens.children].map(screen => {
  const pen = new OffscreenCanvas(16, 8).getContext('2d');
  pen.imageSmoothingEnabled = false;
  pen.drawImage(screen, 0, 0, 16, 8);
  return pen.getImageData(0, 0, 16, 1).data.filter((value, at) => at % 4 === 1)
      .reduce((number, green, bit) => number | (green > 128) << bit, 0);
});
// A Sender's tone pauses during some frames. Returns the milliseconds by which the pauses come after them.
const markTimes = [], pauseTimes = [];
function measure() {
  const look = (now, frame) => {
    if (shownNumbers()[0] % 30 === 0) markTimes.push(frame.expectedDisplayTime);
    screens.firstChild.requestVideoFrameCallback(look);
  };
  look(0, {});
  const context = new AudioContext(), ear = context.createScriptProcessor(256, 1, 1), leastPause = 480;
  let quiet = 0;
  ear.onaudioprocess = ({inputBuffer, playbackTime}) => {
    const {contextTime, performanceTime} = context.getOutputTimestamp();
    inputBuffer.getChannelData(0).forEach((sample, at) => {
      quiet = Math.abs(sample) < .03 ? quiet + 1 : 0;
      if (quiet === leastPause)
        pauseTimes.push(performanceTime + 1000 * (playbackTime - contextTime + (at - leastPause) / context.sampleRate));
    });
  };
  context.createMediaStreamSource(screens.firstChild.srcObject).connect(ear).connect(context.destination);
}
const lags = () => pauseTimes.map(
    pause => markTimes.map(mark => pause - mark).reduce((a, b) => Math.abs(a) < Math.abs(b) ? a : b, 500))
    .filter(lag => Math.abs(lag) < 500);
</script>)";

enum class Program { Chromium, Firefox };

// Runs a browser on a copy of the example page and steers it through the room. The constructor
// guesses the page's id as the one after the driver's: with a driver that has id 1, the browser is
// expected as 2. So nobody else may join between the driver and the browser.
class Browser {
 public:
  // `driver` was the last to join the room.
  Browser(const Room& room, Chatter& driver, const std::string& query, Program program = Program::Chromium)
      : id(driver.id + 1), driver(driver), process(Command(room, query, program)) {}
  ~Browser() {
    process.Signal(SIGTERM); // its children then end before their directory is removed
    process.Wait(10s);
  }

  // A slow machine needs longer for the page's camera than a caller waits for an answer.
  testing::AssertionResult Joins() {
    const auto result = driver.WaitFor(Line("login", id), 1, 120s);
    // The login has to come first, because an expression reaches the page only through the room. A
    // login that fails is returned with its own message. If the camera's promise is rejected or no
    // answer comes, the value isn't true, and the browser's output explains the failure.
    if (!result || Evaluate("Promise.resolve(camera).then(() => true)") == true) return result;
    return testing::AssertionFailure() << process.Output();
  }

  // Sends the expression as a private description, which the page evaluates, awaiting a promise,
  // and answers with JSON in another one. An exception comes back as a string. A null stands both
  // for an undefined result and for an answer that didn't come in time.
  Json Evaluate(const std::string& expression) {
    const std::string prefix = Line("sdp", id, "private ");
    // Answers carry no number, so they are told apart by counting. The count has to be taken
    // before sending, and only one expression may be under way at a time.
    const size_t before = driver.Of(prefix).size();
    ORVA_SET_WEBRTC_PRIVATE_SDP_PROPERTY(driver, id, expression.c_str());
    return driver.WaitFor(prefix, before + 1) ? Json::parse(driver.Of(prefix).back().substr(prefix.size())) : Json();
  }

  // Asks the page again and again until the condition is exactly true. A condition may therefore
  // throw while the page isn't ready: incoming('video') without a stream gives an empty list,
  // reading v.codec then fails, and the error's text merely counts as not yet.
  testing::AssertionResult ComesTo(const std::string& condition, std::chrono::seconds limit = 60s) {
    if (WaitUntil(
            [&] {
              std::this_thread::sleep_for(100ms);
              return Evaluate(condition) == true;
            },
            limit))
      return testing::AssertionSuccess();
    return testing::AssertionFailure() << condition << "\n"
                                       << Evaluate("chat.innerText") << Evaluate("incoming('video')");
  }

  // Returns whether the page shows the frames and plays the tone of a Sender.
  testing::AssertionResult Plays() {
    // This count of frames goes on growing during a call, so a later check in the same call may
    // find it met at once. It shows the right codec and size, not that the picture still moves.
    auto result = ComesTo(
        "incoming('video').then(([v]) => v.codec == 'video/H264' && v.frameWidth == 320 && v.framesDecoded > 30)");
    if (result)
      result = ComesTo("incoming('audio').then(([a]) => a.codec == 'audio/opus' && a.totalAudioEnergy > 0.1)");
    // This shows that the picture moves now. If the first screen shows 42, the page evaluates 42 +
    // 10, and the condition becomes shownNumbers()[0] > 52.
    return result ? ComesTo("shownNumbers()[0] > " + Evaluate("shownNumbers()[0] + 10").dump()) : result;
  }

  // Leaves the page no chance to hang up or to leave the room, unlike the destructor's SIGTERM.
  void Kill() { process.Signal(SIGKILL); }

  int32_t id; // another one after it has joined again

 private:
  // Writes the page with the remote control appended, so that its script runs after the page's own
  // and can use and replace what that defines. It runs while `process` is being initialized and
  // needs `directory` by then.
  std::string Command(const Room& room, const std::string& query, Program program) const {
    const std::vector<uint8_t> page = ReadFile(SourcePath("examples/call.html"));
    const std::string path = directory.Write("call.html", std::string(page.begin(), page.end()) + RemoteControl);
    // Home and temporary files go into the test's own directory and vanish with it. The address is
    // in single quotes because a shell would end the command at the first &.
    return "env HOME=" + directory.Path() + " TMPDIR=" + directory.Path() + " " +
           (program == Program::Firefox ? Firefox() : Chromium(query)) + " 'file://" + path +
           "?room=ws://127.0.0.1:" + std::to_string(room.port) + "/&" + query + "'";
  }

  std::string Chromium(const std::string& query) const {
    // Without the right to use the camera, a browser hides its addresses behind names in .local.
    const std::string consent = query.find("camera=0") == query.npos ? " --use-fake-ui-for-media-stream" : "";
    // Nobody is there to click and there may be no camera, so sound starts without a gesture and a
    // test device stands in for the hardware.
    return "chromium --headless --no-sandbox --disable-gpu --no-first-run --disable-background-networking"
           " --disable-component-update --disable-dev-shm-usage --remote-debugging-port=0"
           " --autoplay-policy=no-user-gesture-required --use-fake-device-for-media-stream" +
           consent + " --user-data-dir=" + directory.File("profile");
  }

  std::string Firefox() const {
    // The directory must exist before the settings are written into it. They do for Firefox what
    // the switches do for Chromium: fake devices, no question about permission, and sound without
    // a click.
    std::filesystem::create_directory(directory.File("profile"));
    directory.Write("profile/user.js",
                    "user_pref('media.navigator.streams.fake', true);"
                    "user_pref('media.navigator.permission.disabled', true);"
                    "user_pref('media.autoplay.default', 0);"
                    "user_pref('datareporting.policy.dataSubmissionEnabled', false);"
                    "user_pref('app.normandy.enabled', false);"
                    "user_pref('browser.startup.homepage_override.mstone', 'ignore');");
    return "firefox-esr --headless --no-remote --profile " + directory.File("profile");
  }

  Chatter& driver;
  // Must stay above `process`: members are initialized in this order, and the command already
  // needs the directory. They are destroyed in reverse, so the directory outlasts the process.
  const TemporaryDirectory directory;
  ChildProcess process;
};

// For calls in which the browser gets no video that it can decode. The energy adds up over the
// stream, so silence doesn't reach the limit however long it lasts.
constexpr char HearsUs[] = "incoming('audio').then(([a]) => a.totalAudioEnergy > 0.1)";

// Chromium's test camera is green, and its microphone beeps.
bool SeesTheCamera(const Receiver& receiver) {
  // Frames from before this moment don't count: with 100 green ones so far, it takes 120. That
  // lets a test call this again after a disturbance and learn whether the video still flows.
  const size_t before = receiver.Seen().greenFrames;
  const auto sees = [&] {
    std::this_thread::sleep_for(100ms);
    const Receiver::Session seen = receiver.Seen();
    return seen.greenFrames >= before + 20 && seen.hasBeenLoud;
  };
  return WaitUntil(sees, 60s);
}

TEST_F(WebRtcCall, CallsABrowser) {
  Chatter ann(*room, "Ann");
  const Sender sender(ann);
  const Receiver receiver(ann);
  Browser browser(*room, ann, "");
  ASSERT_TRUE(browser.Joins());
  ORVA_START_WEBRTC_CHAT(ann, browser.id);
  // Sent before the connection stands. The page must get it nevertheless, which the look at its
  // chat shows below.
  ORVA_SEND_WEBRTC_DATA(ann, "Grüße");
  ASSERT_TRUE(ann.WaitFor("connected 2 0"));
  EXPECT_TRUE(browser.Plays());
  EXPECT_TRUE(SeesTheCamera(receiver));
  EXPECT_TRUE(browser.ComesTo("chat.innerText == 'Ann: Grüße'"));
  browser.Evaluate("sendText('hello'); call.control.send(new Uint8Array([65, 0, 66]))");
  EXPECT_TRUE(ann.WaitFor("data 2 hello"));
  // The length is given because the text contains a zero byte, at which a plain C string would
  // end: 7 characters of "data 2 " and the 3 bytes 65, 0, 66.
  EXPECT_TRUE(ann.WaitFor(std::string("data 2 A\0B", 10)));
  EXPECT_TRUE(ann.WaitFor("quality"));

  for (const std::string direction : {"inactive", "sendrecv"}) { // the browser holds the call, and goes on
    browser.Evaluate("call.link.getTransceivers().forEach(each => each.direction = '" + direction + "'); describe()");
    // currentDirection changes only when both sides have agreed, so the next direction isn't tried
    // during a negotiation.
    ASSERT_TRUE(browser.ComesTo("call.link.getTransceivers()[0].currentDirection == '" + direction + "'"));
  }
  EXPECT_TRUE(browser.Plays());
  EXPECT_TRUE(SeesTheCamera(receiver));

  DropUdp(5);
  // Checks both ways in which lost packets are replaced: first the browser sends some again, then
  // it receives some that were sent again.
  EXPECT_TRUE(browser.ComesTo("stats('outbound-rtp', 'video').then(([v]) => v.retransmittedPacketsSent > 2)"));
  EXPECT_TRUE(browser.ComesTo("incoming('video').then(([v]) => v.retransmittedPacketsReceived > 20)"));
  EXPECT_TRUE(browser.Plays());
  EXPECT_TRUE(SeesTheCamera(receiver));

  // The page joins and calls again when the browser has given the connection up.
  browser.Evaluate(
      "Object.defineProperty(call.link, 'connectionState', {value: 'failed'});"
      "setTimeout(call.link.onconnectionstatechange)");
  ASSERT_TRUE(ann.WaitFor("connected 3 0"));
  // Evaluate addresses the page by this id and looks for answers under it, so it must follow the
  // page's new login.
  browser.id = 3;
  EXPECT_TRUE(browser.Plays());

  browser.Kill();
  EXPECT_TRUE(ann.WaitFor("disconnected 3"));
  EXPECT_TRUE(ann.WaitFor("logout 3"));
}

// The browser moves by itself. It may have made the call or not, and ICE gives the two different parts.
TEST_F(WebRtcCall, FollowsABrowserToItsOtherAdapter) {
  ASSERT_EQ(ChildProcess("ip address add 10.78.0.1/24 dev near").Wait(), 0);
  Chatter ann(*room, "Ann");
  const Sender sender(ann);
  const Receiver receiver(ann);
  Browser browser(*room, ann, "");
  ASSERT_TRUE(browser.Joins());
  for (const size_t round : {1, 2}) {
    // Ann makes the first call. For the second the page leaves and dials 1, Ann's id.
    if (round == 1)
      ORVA_START_WEBRTC_CHAT(ann, browser.id);
    else
      browser.Evaluate("inTurn(leave); inTurn(() => dial(1))");
    ASSERT_TRUE(ann.WaitFor("connected 2 0", round));
    LoseEachAdapter([&] {
      EXPECT_TRUE(browser.Plays());
      EXPECT_TRUE(SeesTheCamera(receiver));
    });
  }
  // The one end is the page's leaving between the rounds. Losing adapters must not have added
  // another.
  EXPECT_EQ(ann.Of("disconnected").size(), 1u);
}

// The page's connection to the room is tied to the adapter that has died.
TEST_F(WebRtcCall, GoesOnWithABrowserThatTheRoomHasLost) {
  room->address = "10.77.0.1"; // the browser has the other one
  Chatter ann(*room, "Ann");
  const Receiver receiver(ann);
  Browser browser(*room, ann, "call=1");
  ASSERT_TRUE(browser.Joins());
  ASSERT_TRUE(SeesTheCamera(receiver));
  // Cuts the page's TCP connection to the room, while UDP still passes and can carry the call.
  ASSERT_EQ(ChildProcess("nft 'table ip dead { chain in { type filter hook input priority 0;"
                         "ip daddr 127.0.0.1 meta l4proto tcp drop; }; }'")
                .Wait(),
            0);
  ASSERT_TRUE(ann.WaitFor("logout 2", 1, 120s));
  // From here on the page can't be asked anything, since expressions travel through the room. Only
  // Ann's side can show that new frames arrive.
  EXPECT_TRUE(SeesTheCamera(receiver));
  EXPECT_TRUE(ann.Of("disconnected").empty());
}

// It announces no sources then.
TEST_F(WebRtcCall, TakesOneLayerOfABrowsersSimulcast) {
  Chatter ann(*room, "Ann");
  const Receiver receiver(ann);
  Browser browser(*room, ann, "");
  ASSERT_TRUE(browser.Joins());
  // Replaces addTrack before the page dials, so that its own code sets up the layers. Only video
  // gets them: for audio the spread of `false` adds nothing. The low layer has a quarter of the
  // width and height.
  browser.Evaluate(
      "RTCPeerConnection.prototype.addTrack = function(track, stream) {"
      "  const layers = [{rid: 'high'}, {rid: 'low', scaleResolutionDownBy: 4}];"
      "  return this.addTransceiver(track, {streams: [stream], ...(track.kind == 'video' && {sendEncodings: layers})});"
      "}; inTurn(() => dial(1))");
  ASSERT_TRUE(ann.WaitFor("connected 2 0"));
  // Without this check, the test would also pass if the page had made an ordinary call.
  EXPECT_EQ(browser.Evaluate("/a=simulcast/.test(call.link.localDescription.sdp)"), true);
  EXPECT_TRUE(SeesTheCamera(receiver));
}

// A browser moves the two together in small steps.
TEST_F(WebRtcCall, ABrowserPlaysAudioAndVideoTogetherWhenOneIsFedLate) {
  Chatter ann(*room, "Ann");
  const Sender sender(ann, 1, {.audio = 9});
  Browser browser(*room, ann, "camera=0&call=1");
  ASSERT_TRUE(browser.Joins());
  ASSERT_TRUE(browser.Plays());
  // Needs a screen that already plays, hence after Plays(). The check below takes the median of
  // the last five lags, so that a single stray one doesn't matter: 100, 95, 400, 110 and 105 give
  // 105, which is below 150.
  browser.Evaluate("measure()");
  // The way to the page's ear takes 0.1 s, also in a call between two browsers that play in step.
  EXPECT_TRUE(browser.ComesTo("lags().length > 5 && Math.abs(lags().slice(-5).sort((a, b) => a - b)[2]) < 150", 180s))
      << browser.Evaluate("lags()");
}

TEST_F(WebRtcCall, IsCalledByABrowserAndExchangesFiles) {
  Chatter ann(*room, "Ann");
  const Sender sender(ann, 2);
  const Receiver receiver(ann);
  Browser browser(*room, ann, "call=1");
  ASSERT_TRUE(browser.Joins());
  ASSERT_TRUE(ann.WaitFor("connected 2 0"));
  EXPECT_TRUE(browser.Plays());
  // The second video's numbers start at 10000, so 42 and 10057 give '0,1'. This shows that both
  // arrive, and in the right order.
  EXPECT_TRUE(browser.ComesTo("shownNumbers().map(number => Math.floor(number / 10000)).join() == '0,1'"));
  EXPECT_TRUE(SeesTheCamera(receiver));

  // The file goes there and back again.
  const std::string content = Noise(3'000'000);
  ORVA_SEND_WEBRTC_FILE(ann, ann.directory.Write("noise.bin", content).c_str());
  ASSERT_TRUE(ann.WaitFor("file-sent 2 0"));
  browser.Evaluate(
      "const link = chat.querySelector('a');"
      "fetch(link.href).then(got => got.blob()).then(blob => sendFile(new File([blob], link.download)))");
  ASSERT_TRUE(ann.WaitFor("file 2"));
  // The comparison converts both sides to uint8_t. Where char is signed, a byte of 200 would
  // otherwise be -56 in the string and differ.
  EXPECT_TRUE(
      std::ranges::equal(ReadFile(ann.received + "/noise.bin"), content, [](uint8_t a, uint8_t b) { return a == b; }));

  // The link's target doesn't exist. A file received under the name "link" must get another name
  // instead of being written through it.
  std::filesystem::create_symlink(ann.directory.File("target"), ann.received + "/link");
  // Pairs of the name sent and the name stored. The order matters: ".." takes "file", so
  // "directory/" gets "file (2)". In the last one, the ending has 195 + 4 = 199 bytes, and a cut
  // at 200 would fall inside the two-byte ä, so the stored name begins after it.
  const std::pair<std::string, std::string> names[] = {
      {"../../escape.txt", "escape.txt"},
      {ann.directory.File("absolute"), "absolute"},
      {"C:\\Windows\\win.ini", "win.ini"},
      {"..", "file"},
      {"directory/", "file (2)"},
      {".profile", "profile"},
      {std::string("a\0b\nc", 5), "a_b_c"},
      {"noise.bin", "noise (2).bin"},
      {"link", "link (2)"},
      {std::string(999, 'n') + "ä" + std::string(195, 'e') + ".txt", std::string(195, 'e') + ".txt"}};
  for (const auto& [sent, stored] : names) {
    browser.Evaluate("sendFile(new File(['x'], " + Json(sent).dump() + "))");
    ASSERT_TRUE(ann.WaitFor("file 2 " + ann.received + "/" + stored));
  }
  // In turn: a header without name and size, content before a header, two bytes where one was
  // announced, and a size of 10^18 bytes.
  for (const char* messages : {"'{}'", "new Uint8Array(1)", R"('{"name":"a","size":1}', new Uint8Array(2))",
                               R"('{"name":"a","size":1000000000000000000}')"}) {
    // Each case gets a channel of its own. The promise is resolved by the first reply that doesn't
    // merely report progress.
    const Json reply = browser.Evaluate(
        std::string("new Promise(done => { const c = call.link.createDataChannel('file');") + "c.onopen = () => [" +
        messages +
        "].forEach(message => c.send(message));"
        "c.onmessage = ({data}) => JSON.parse(data).type == 'progress' || done(JSON.parse(data).type); })");
    EXPECT_EQ(reply, "failed") << messages;
  }
  // Nothing was written beside the directory for received files: no "target", "absolute" or
  // "escape.txt".
  EXPECT_EQ(ann.directory.Names(), (std::vector<std::string>{"noise.bin", "received"}));
  // The 2 are the first noise.bin and the link. With the 10 names that makes 12, so the failed
  // transfers have left nothing behind.
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(ann.received), {}), 2 + std::ssize(names));
  // The one-byte file of the same name must not have replaced the first.
  EXPECT_EQ(std::filesystem::file_size(ann.received + "/noise.bin"), content.size());

  browser.Evaluate("hangUp.click()");
  EXPECT_TRUE(ann.WaitFor("disconnected 2"));
}

// Debian's Firefox comes without H.264.
TEST_F(WebRtcCall, TalksToFirefoxInBothDirections) {
  constexpr double FirefoxHertz = 1000; // of its test microphone
  Chatter ann(*room, "Ann");
  const Sender sender(ann);
  const Receiver receiver(ann);
  Browser browser(*room, ann, "call=1", Program::Firefox);
  ASSERT_TRUE(browser.Joins());
  // The browser calls first, then Ann does. The lines of both rounds add up, so each wait names
  // the round as the count that it needs.
  for (const size_t round : {1, 2}) {
    if (round == 2) ORVA_START_WEBRTC_CHAT(ann, browser.id);
    ASSERT_TRUE(ann.WaitFor("connected 2 0", round));
    EXPECT_TRUE(browser.ComesTo(HearsUs));
    EXPECT_TRUE(receiver.Hears(FirefoxHertz));
    browser.Evaluate("sendText('hello')");
    EXPECT_TRUE(ann.WaitFor("data 2 hello", round));
    browser.Evaluate("hangUp.click()");
    EXPECT_TRUE(ann.WaitFor("disconnected 2", round));
  }
}

// Only the relay's ports are open.
TEST_F(WebRtcCall, MeetsABrowserAtARelay) {
  const TemporaryDirectory files;
  const ChildProcess relay("turnserver -n --log-file=stdout --pidfile=" + files.File("pid") +
                           " --userdb=" + files.File("db") +
                           " -L 10.77.0.1 -E 10.77.0.1 --min-port=20000 --max-port=20100 -a -r orva -u ann:secret"
                           " --no-tls --no-dtls --no-cli");
  // Both sides ask the relay for an address when they call, so it has to listen before they start.
  ASSERT_TRUE(WaitUntil([] { return IsPortOpen(3478); })) << relay.Output();
  // Packets from 40000 to 50000 are dropped, and so are those from 40000 to 20005. Those between
  // 40000 and 3478 pass, as do those between the relay's own ports, such as 20005 and 20060. So a
  // connection needs a relayed address on both sides.
  ASSERT_EQ(ChildProcess("nft 'table inet relay { chain in { type filter hook input priority 0;"
                         "udp sport >= 32768 udp dport != 3478 drop; udp dport >= 32768 udp sport != 3478 drop; }; }'")
                .Wait(),
            0);
  Chatter ann(*room, "Ann", "10.77.0.1");
  const Sender sender(ann);
  Browser browser(*room, ann, "camera=0&call=1&ice=turn:10.77.0.1&user=ann&password=secret");
  ASSERT_TRUE(browser.Joins());
  EXPECT_TRUE(browser.Plays()) << relay.Output();
}

TEST_F(WebRtcCall, ServesBrowsersThatOnlyWatchOrLackOurCodecButNoImpostor) {
  const LibraryLog log;
  Chatter ann(*room, "Ann");
  const Sender sender(ann);
  Browser browser(*room, ann, "camera=0&call=1");
  ASSERT_TRUE(browser.Joins());
  EXPECT_TRUE(browser.Plays());

  // The argument is what JavaScript's replace() takes, a pattern and its substitute, applied to
  // each text the page sends to the room. Every use calls the prototype's send, so a new change
  // takes the place of the last one instead of adding to it.
  const auto callWithChange = [&](const std::string& replacement) {
    browser.Evaluate("room.send = text => WebSocket.prototype.send.call(room, text.replace(" + replacement +
                     "));"
                     "inTurn(leave); inTurn(() => dial(1))");
  };
  callWithChange("/H264/g, 'H261'");
  EXPECT_TRUE(ann.WaitFor("connected 2 0", 2));
  EXPECT_TRUE(browser.ComesTo(HearsUs));

  // Now the texts that reach the page are changed. The remote control listens separately and still
  // gets them as they came.
  browser.Evaluate(
      "const take = room.onmessage; room.onmessage = ({data}) => take({data: data.replace(/H264/g, 'H261')});"
      "inTurn(leave)");
  // The old call must have ended before Ann starts the next one.
  ASSERT_TRUE(ann.WaitFor("disconnected 2", 2));
  ORVA_START_WEBRTC_CHAT(ann, browser.id);
  EXPECT_TRUE(ann.WaitFor("connected 2 0", 3));
  EXPECT_TRUE(browser.ComesTo(HearsUs));

  // Overwrites the first four bytes of the announced fingerprint, so that the browser's real
  // certificate no longer matches. The call must then end with 13 in place of 0, and the log must
  // say why exactly once.
  callWithChange("/sha-256 ..:..:..:../g, 'sha-256 00:00:00:00'");
  EXPECT_TRUE(ann.WaitFor("connected 2 13"));
  EXPECT_EQ(log.Count("certificate is not the one it announced"), 1u);
}

} // namespace
} // namespace orva::test::webrtc
