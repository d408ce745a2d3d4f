// This tests calls with somebody else's phone. It decodes and encodes the frames again before we see them.
#include "tests/broadcast/sip/host.h"

#include <signal.h>

namespace orva::test {
namespace {

struct Pairing {
  const char* name;
  PhoneSettings ours;
  const char *audio, *video; // codecs as baresip names them
  bool isIncoming;
};
void PrintTo(const Pairing& pairing, std::ostream* out) { *out << pairing.name; }

constexpr uint32_t H264 = ORVA_VIDEO_H264, H265 = ORVA_VIDEO_H265;
const Pairing pairings[] = {
    {"CallsWithH264AndULaw", {"orva", 1000, H264, ORVA_AUDIO_G711_ULAW}, "PCMU/8000/1", "", false},
    {"AnswersWithH264AndALawOverTcp",
     {"orva", 1000, H264, ORVA_AUDIO_G711_ALAW, 1, 8000, ORVA_SIP_TCP},
     "PCMA/8000/1",
     "",
     true},
    {"CallsWithH265AndOpusOverTcp",
     {"orva", 1000, H265, ORVA_AUDIO_OPUS, 2, 48000, ORVA_SIP_TCP},
     "opus/48000/2",
     "H265",
     false},
    {"AnswersWithH265AndG722", {"orva", 1000, H265, ORVA_AUDIO_G722}, "G722/16000/1", "", true},
    {"CallsWithSingleNalUnitsAndG726", {"orva", 1000, H264, ORVA_AUDIO_G726}, "G726-32/8000/1", "H264", false},
    {"AnswersWithSingleNalUnitsAndL16", {"orva", 1000, H264, ORVA_AUDIO_PCM, 1, 16000}, "L16/16000/1", "H264", true},
};

class SipWithBaresip : public SipTest, public testing::WithParamInterface<Pairing> {};
INSTANTIATE_TEST_SUITE_P(, SipWithBaresip, testing::ValuesIn(pairings),
                         [](const auto& info) { return info.param.name; });

TEST_P(SipWithBaresip, VideoAndAudioGoBothWays) {
  const Pairing& pairing = GetParam();
  Phone orva(pairing.ours);
  const Baresip baresip(pairing.audio, pairing.video);
  const std::string peer = pairing.isIncoming ? "sip:phone@10.77.0.1" : "phone";
  if (pairing.isIncoming) {
    baresip.Command("/dial sip:orva@10.77.0.1");
    ASSERT_TRUE(orva.Told({"incoming " + std::to_string(pairing.ours.audio)}));
  }
  ASSERT_EQ(pairing.isIncoming ? orva.Accept() : orva.Call(peer), 0u);
  ASSERT_TRUE(orva.Told({"connected " + peer})) << baresip.process.Output();
  EXPECT_TRUE(orva.Sees()) << baresip.process.Output();
  EXPECT_TRUE(orva.Hears(Baresip::Hertz));
  EXPECT_TRUE(baresip.Hears(pairing.ours.hertz));

  // Each side hangs up in each role.
  if (pairing.ours.video == H265) {
    baresip.Command("/hangup");
  } else {
    EXPECT_EQ(orva.Stop(), 0u);
    EXPECT_TRUE(baresip.Says("session closed"));
  }
  EXPECT_TRUE(orva.Told({"disconnected " + peer}));
  EXPECT_EQ(orva.Untold(), Phone::Events{});
}

TEST_F(SipTest, TheSenderTakesTheCallersCodecInsideTheCallbackAndTheCallSurvivesAHold) {
  Phone orva({.user = "orva", .audio = ORVA_AUDIO_AAC});
  orva.On("incoming", [](Phone& phone) {
    phone.SetAudio(ORVA_AUDIO_OPUS);
    EXPECT_EQ(phone.Accept(), 0u);
  });
  const Baresip baresip("opus/48000/2,PCMU/8000/1", "");
  baresip.Command("/dial sip:orva@10.77.0.1");
  ASSERT_TRUE(orva.Told({"incoming " + std::to_string(ORVA_AUDIO_OPUS), "connected"}));
  EXPECT_TRUE(baresip.Hears(orva.settings.hertz));

  baresip.Command("/hold");
  ASSERT_TRUE(baresip.Says("stream: update 'video'", 2)) << baresip.process.Output();
  baresip.Command("/resume");
  ASSERT_TRUE(baresip.Says("stream: update 'video'", 3)) << baresip.process.Output();
  EXPECT_TRUE(orva.Sees());
  EXPECT_TRUE(orva.Hears(Baresip::Hertz));
  EXPECT_EQ(orva.Untold(), Phone::Events{});
}

TEST_F(SipTest, APhoneWithTheOtherLawOfG711HearsUs) {
  for (const auto& [ours, theirs] :
       {std::pair(ORVA_AUDIO_G711_ULAW, "PCMA/8000/1"), {ORVA_AUDIO_G711_ALAW, "PCMU/8000/1"}}) {
    Phone orva({.user = "orva", .audio = ours});
    orva.AnswerAll();
    const Baresip baresip(theirs, "");
    baresip.Command("/dial sip:orva@10.77.0.1");
    EXPECT_TRUE(baresip.Hears(orva.settings.hertz)) << theirs;
    EXPECT_TRUE(orva.Hears(Baresip::Hertz)) << theirs;
  }
}

TEST_F(SipTest, APeerThatVanishesIsReported) {
  Phone orva({.user = "orva"});
  Baresip baresip("PCMU/8000/1", "");
  ASSERT_EQ(orva.Call("phone"), 0u);
  ASSERT_TRUE(orva.Told({"connected"}));
  baresip.process.Signal(SIGKILL);
  EXPECT_TRUE(orva.Told({"disconnected phone"}));
}

} // namespace
} // namespace orva::test
