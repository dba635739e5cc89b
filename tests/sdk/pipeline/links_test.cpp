// Queue sets, the link manager and single links, without a container around them.
#include "sdk/pipeline/base_link/base_link.h"
#include "sdk/pipeline/container/container_priv.h"
#include "tests/sdk/pipeline/pipeline_fixture.h"

namespace pipeline_test {
namespace {

class Links : public Pipeline {
 protected:
  Links() { EXPECT_EQ(ZQYRA_SDK_Container_Init(), 0); }
  // This runs before the base class destructor, so a test that makes a container has to destroy it
  // in its own body.
  ~Links() override { EXPECT_EQ(ZQYRA_SDK_Container_DeInit(), 0); }

  // The owner destroys the link when the test ends. If creation is refused, link stays null and so
  // does the owner.
  static auto makeLink(uint32_t id) {
    zqyra_sdk_baselink_prm_s prm{id, "L", 2, 3, 1, 1, 0, 1, 0, 0, 0, 1, 0, 0, 0, {}};
    zqyra_sdk_baselink_s *link = nullptr;
    ZQYRA_SDK_BaseLink_Create(&prm, &link);
    return yra::pipeline::Owner<zqyra_sdk_baselink_s, ZQYRA_SDK_BaseLink_Destroy>(link);
  }
};

TEST_F(Links, AQueueSetGivesWhatItHasAndSendsEachMetabufHome) {
  // Two queues of 20. The first 20 buffers fill queue 0, the last one goes to queue 1 through its
  // emptyQueIdx, and one more for queue 0 is refused.
  const zqyra_sdk_metabuf_que_prm_s prm{2, 20, "outQ_L", 1};
  zqyra_sdk_metabuf_que_s *set = nullptr;
  ASSERT_EQ(ZQYRA_SDK_Utils_MetaBufCreate(&set, &prm), 0);
  std::vector<Frame> buffers(21);
  buffers[20].emptyQueIdx = 1;
  for (Frame &buffer : buffers) ASSERT_EQ(ZQYRA_SDK_Utils_MetaBufPutEmptyBuf(set, &buffer), 0);
  EXPECT_EQ(ZQYRA_SDK_Utils_MetaBufPutEmptyBuf(set, &buffers[0]), -1);

  FrameList list{{}, 20};
  // Queue 2 does not exist. From queue 0, 20 are asked for, but a list takes 16, so 4 remain.
  EXPECT_EQ(ZQYRA_SDK_Utils_MetaBufGetEmpty(set, &list, 2, 0), -1);
  EXPECT_EQ(ZQYRA_SDK_Utils_MetaBufGetEmpty(set, &list, 0, 0), 0);
  EXPECT_EQ(list.numBufs, 16u);
  list.numBufs = 2;
  // The list now mixes a buffer of queue 0 with one of queue 1, so returning them shows whether
  // each goes to its own queue.
  EXPECT_EQ(ZQYRA_SDK_Utils_MetaBufGetEmptyBuf(set, &list.bufs[1], 1, 0), 0);
  EXPECT_EQ(ZQYRA_SDK_Utils_MetaBufPutFull(set, &list), 0);
  list.numBufs = 16;
  EXPECT_EQ(ZQYRA_SDK_Utils_MetaBufGetFull(set, &list, 1), 0);
  EXPECT_EQ(ZQYRA_SDK_Utils_MetaBufPutEmpty(set, &list), 0);
  // This is queue 0: the 4 that remained and the one that came home. The buffer of queue 1 is not
  // among them.
  EXPECT_EQ(ZQYRA_SDK_Utils_MetaBufGetQueCount(set, ZQYRA_SDK_METABUF_EMPTY_QUE), 5u);

  // Refused because the set still exists, and the warning names it.
  EXPECT_EQ(ZQYRA_SDK_Utils_MetaBufDeInit(), -1);
  EXPECT_TRUE(log.has("[ZQYRA_SDK_CORE] WARN  (ZQYRA_SDK_Utils_MetaBufPrintObjName") && log.has(" obj name:outQ_L"));
  EXPECT_EQ(ZQYRA_SDK_Utils_MetaBufInit() | ZQYRA_SDK_Utils_MetaBufDelete(set), 0);
}

TEST_F(Links, EveryTypeHasAName) {
  const std::pair<uint32_t, const char *> names[] = {{61, "od-yra-cnn"}, {26, ""},      {131, "alg_common"},
                                                     {188, "unkonw"},    {196, "none"}, {300, "none"}};
  for (const auto &[type, name] : names) EXPECT_STREQ(ZQYRA_SDK_Utils_MetaBufDebug_GetAlgName(type), name);
  // 196 and 300 both answer "none", but only one of the six types is reported as invalid.
  EXPECT_EQ(log.count("Invalid algType:"), 1);
}

TEST_F(Links, ALinkServesCommandsBetweenCreateAndDelete) {
  const auto link = makeLink(9);
  const auto send = [](uint32_t cmd, void *payload = nullptr) { return ZQYRA_SDK_Link_Control(9, cmd, payload, 0, 1); };
  // Before creation a command is refused and logged, 0x6 being its number.
  EXPECT_EQ(send(ZQYRA_SDK_LINK_CMD_STATISTIC), -1);
  EXPECT_TRUE(log.has("First cmd must be create,cur cmd is:0x6 LinkName L !"));
  ASSERT_EQ(ZQYRA_SDK_Link_SendCreate(9, nullptr, 0), 0);
  uint32_t room = 0;
  EXPECT_EQ(ZQYRA_SDK_Link_InQueGetEmptyCount(9, 0, &room), 0);
  EXPECT_EQ(room, 16u);
  EXPECT_EQ(send(99), -1);
  EXPECT_EQ(send(ZQYRA_SDK_LINK_CMD_CHL_CREATE), -1);

  zqyra_sdk_chl_info_s chl = request({});
  EXPECT_EQ(send(ZQYRA_SDK_LINK_CMD_CHL_CREATE, &chl), 0);
  // The channel exists already, so creating it again is refused.
  EXPECT_EQ(send(ZQYRA_SDK_LINK_CMD_CHL_CREATE, &chl), -1);
  chl.flushMode = ZQYRA_SDK_FLUSH_DATA;
  EXPECT_EQ(send(ZQYRA_SDK_LINK_CMD_CHL_FLUSH, &chl), -1);
  EXPECT_EQ(send(ZQYRA_SDK_LINK_CMD_CHECK_CAMERA, &chl), 1);

  // The text was logged above and has to go first. A deleted link refuses commands as well, but
  // without that message.
  log.clear();
  EXPECT_EQ(ZQYRA_SDK_Link_SendDelete(9), 0);
  EXPECT_EQ(send(ZQYRA_SDK_LINK_CMD_NEW_DATA), -1);
  EXPECT_FALSE(log.has("First cmd"));
}

TEST_F(Links, TheManagerRefusesWhatLeadsToNoLink) {
  const auto link = makeLink(9), other = makeLink(200);
  EXPECT_EQ(makeLink(9), nullptr);
  EXPECT_TRUE(log.has("Already register Link:9[0x9] L"));
  EXPECT_EQ(ZQYRA_SDK_Link_SendCmd(10, ZQYRA_SDK_LINK_CMD_NEW_DATA), -1);
  EXPECT_EQ(ZQYRA_SDK_Link_SendCmd(256, ZQYRA_SDK_LINK_CMD_NEW_DATA), -1);
  // The processor number starts at bit 28, so this is link 9 on processor 1, and commands are not
  // sent to another processor.
  EXPECT_EQ(ZQYRA_SDK_Link_SendCreate(1 << 28 | 9, nullptr, 0), -1);
  EXPECT_TRUE(log.has("procID = 1, linkID = 0x10000009") && log.has("Don't Support Send to Remote Chip!"));
  // A copy has the same contents but another address, and the manager unregisters only the object
  // that was registered.
  zqyra_sdk_link_obj_s impostor = link->header;
  EXPECT_EQ(ZQYRA_SDK_Link_UnRegister(9, &impostor), -1);
  EXPECT_EQ(ZQYRA_SDK_Link_ControlLinkToLink(200, 9, ZQYRA_SDK_LINK_CMD_CREATE, nullptr, 1), 0);

  zqyra_sdk_debug_prm_s request{};
  request.cmd = 77;
  EXPECT_EQ(ZQYRA_SDK_Link_Debug(ZQYRA_SDK_LINK_NONE, &request), 0);
  EXPECT_EQ(log.count("FixMe init prm::data!"), 2);
  // The request goes to both links, and each answers on its own thread. Link 9 is created and
  // rejects command 77, while link 200 still waits for its create command and reports 0x4d, which
  // is 77.
  EXPECT_TRUE(eventually([&] { return log.has("Invalid cmd:77") && log.has("cur cmd is:0x4d"); }));
}

TEST_F(Links, ACreationWithoutAnIdLeftFails) {
  std::vector<yra::pipeline::LinkId> ids(ZQYRA_SDK_LINK_MAX);
  for (auto &id : ids) ASSERT_TRUE(id.ZQYRA_Container_allocLinkId());
  EXPECT_EQ(ZQYRA_SDK_Container_Create(&init, &container), -1);
  // Dropping an element gives its id back. One id is not enough, and the failed attempt must
  // return what it took, since the second attempt succeeds with two.
  ids.pop_back();
  EXPECT_EQ(attach(1), -1);
  EXPECT_EQ(log.count("No linkId can be used!"), 2);
  ids.pop_back();
  EXPECT_EQ(attach(1), 0);
  destroy();
}

}  // namespace
}  // namespace pipeline_test
