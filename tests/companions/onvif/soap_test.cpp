// This tests what the exports can't reach at will: the clock and memory of the login, and odd values in XML.
#include "companions/onvif/soap.h"
#include "companions/net/encoding.h"
#include "companions/onvif/security.h"

#include <gtest/gtest.h>

namespace orva::onvif {
namespace {

using namespace std::chrono_literals;

// This is also the creation time in the published example below, so that token is zero seconds old
// when it is checked at Start.
const UtcTime Start = *ParseDateTime("2010-09-16T07:50:45Z");

// The arguments go into the XML unescaped, so they must hold no markup. The expected account is
// fixed, while user changes only the name that the token claims.
bool Admits(TokenChecker& checker, UtcTime now, const std::string& nonce, const std::string& created,
            const std::string& digest, const std::string& user = "user") {
  const auto message = IncomingMessage::Parse(
      "<Envelope><Body><UsernameToken><Username>" + user + "</Username><Password>" + digest + "</Password><Nonce>" +
      nonce + "</Nonce><Created>" + created + "</Created></UsernameToken></Body></Envelope>");
  return !checker.Refusal(message->Payload(), {"user", "userpassword"}, now);
}

// The nonce is always the same, as with some clients.
bool Admits(TokenChecker& checker, UtcTime now, UtcTime created) {
  // The digest covers the raw nonce, the creation time and the password, while the token carries
  // the nonce in Base64. With a fixed nonce, two tokens of equal creation time are a replay.
  return Admits(checker, now, net::ToBase64("nonce"), ToXmlText(created),
                net::ToBase64(net::Sha1("nonce" + ToXmlText(created) + "userpassword")));
}

TEST(UsernameToken, ThePublishedExampleIsGoodOnceAndForItsUser) {
  TokenChecker checker;
  const auto login = [&](const char* user) {
    return Admits(checker, Start, "LKqI6G/AikKCQrN0zqZFlg==", "2010-09-16T07:50:45Z",
                  "tuOSpGlFlIXsozq4HFNeeGeFLEI=", user);
  };
  // This must come first: it shows that a refused login doesn't use up the token, which the right
  // user can still spend once.
  EXPECT_FALSE(login("other"));
  EXPECT_TRUE(login("user"));
  EXPECT_FALSE(login("user"));
}

TEST(UsernameToken, IsGoodWithinFiveMinutes) {
  TokenChecker checker;
  // Both limits are inclusive. The creation times differ, so none of the five counts as a replay
  // in the shared checker.
  for (const auto offset : {-301s, -300s, 0s, 300s, 301s})
    EXPECT_EQ(Admits(checker, Start, Start + offset), std::chrono::abs(offset) <= 300s) << offset.count();
}

TEST(UsernameToken, AFullCacheOpensNoWayForAReplayAndSurvivesAClockThatIsSetBack) {
  TokenChecker checker(/*capacity=*/4);
  for (int i = 0; i < 10; ++i) EXPECT_TRUE(Admits(checker, Start, Start + i * 1s));
  // Ten tokens went through a cache of four, yet all ten must be refused now, including those for
  // which it has no room.
  for (int i = 0; i < 10; ++i) EXPECT_FALSE(Admits(checker, Start, Start + i * 1s));
  for (int i = 0; i < 10; ++i) EXPECT_TRUE(Admits(checker, Start - 1h, Start - 1h + i * 1s)) << i;
}

TEST(XmlValues, TimesAndDurations) {
  // A time without a zone counts as UTC. 09:20:45 at +01:30 is 07:50:45 in UTC, and 23:50:45 at
  // -08:00 is 07:50:45 on the next day.
  for (const char* same : {"2010-09-16T07:50:45", "2010-09-16T09:20:45.0000001+01:30", "2010-09-15T23:50:45-08:00"})
    EXPECT_EQ(ParseDateTime(same), Start) << same;
  for (const char* bad :
       {"", "2010-02-30T00:00:00Z", "2010-09-16T07:50:45Zx", "2010-09-16T07:50:-1Z", "65535-01-01T00:00:00"})
    EXPECT_FALSE(ParseDateTime(bad)) << bad;
  const std::pair<const char*, double> durations[] = {
      {"PT1.5S", 1.5}, {" P1DT1H1M ", 90060}, {"P1M", 2592000}, {"P", -1},      {"PT", -1},
      {"-PT1S", -1},   {"P1S", -1},           {"PT1e3S", -1},   {"P99999Y", -1}};
  // The fallback of -1 marks a text that is refused. P1DT1H1M gives 86400 + 3600 + 60 = 90060
  // seconds, and a month counts as 30 days.
  for (const auto& [text, seconds] : durations) EXPECT_EQ(Value(text).Or(Seconds(-1)).count(), seconds) << text;
}

TEST(XmlValues, OnlyCharactersThatXmlAllowsAreWritten) {
  EXPECT_EQ(ToXmlText("a\tü€\U0001F3A5"), "a\tü€\U0001F3A5");
  // What is no UTF-8 counts as Latin-1.
  const std::pair<const char*, const char*> others[] = {{"r\xE9sum\xE9", "résumé"}, {"\x1B", "?"},
                                                        {"\xC0\x80", "À?"},         {"\xED\xA0\x80", "í\u00A0?"},
                                                        {"\xEF\xBF\xBF", "ï¿¿"},    {"\xF4\x90\x80\x80", "ô???"},
                                                        {"\xE2\x82", "â?"}};
  // The fallback goes byte by byte: ED A0 80 would be a surrogate, so ED becomes í, A0 a no-break
  // space, and 80, a control character, a question mark.
  for (const auto& [given, written] : others) EXPECT_EQ(ToXmlText(given), written);
}

} // namespace
} // namespace orva::onvif
