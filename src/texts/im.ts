import { defineTexts } from '../../contracts/texts/translator.ts';

/** The Feishu/Lark and WeChat bots: their settings rows, dialogs and tips. */
export const imTexts = defineTexts({
  feishu: { en: 'Feishu/Lark bot', zh: '飞书/Lark 机器人' },
  wechat: { en: 'WeChat bot', zh: '微信机器人' },
  feishuDetail: { en: 'Reach the agent from Feishu or Lark', zh: '在飞书或 Lark 里使用 Agent' },
  wechatDetail: { en: 'Reach the agent from WeChat', zh: '在微信里使用 Agent' },
  ownerOnly: {
    en: 'A message to the bot runs the agent on this computer, where it can run commands. Only the bot’s owner is answered.',
    zh: '发给机器人的消息会在这台电脑上运行 Agent，并可执行命令。只有机器人的所有者会得到回应。',
  },

  statusConnected: { en: 'Connected', zh: '已连接' },
  statusOwnerUnknown: { en: 'Connected, owner unknown', zh: '已连接，所有者未知' },
  statusReconnecting: { en: 'Connecting…', zh: '连接中…' },
  statusSuspended: { en: 'Suspended', zh: '已暂停' },
  statusStopped: { en: 'Stopped', zh: '已停止' },
  statusError: { en: 'Error: {error}', zh: '错误: {error}' },
  loginExpiredNotice: {
    en: 'The WeChat bot needs a new login. Until you scan the QR code again, messages from your phone get no answer.',
    zh: '微信机器人需要重新登录。在你重新扫码之前，手机发来的消息得不到回复。',
  },
  scanAgain: { en: 'Scan again', zh: '重新扫码' },
  loginExpired: {
    en: 'wechat session expired, please scan QR again',
    zh: '微信登录已过期，请重新扫码',
  },
  loginWithoutOwner: {
    en: 'the owner of the wechat bot is unknown, please scan QR again',
    zh: '无法确认微信机器人的所有者，请重新扫码',
  },
  statusConfigured: { en: 'Configured', zh: '已配置' },
  statusIdle: { en: 'Not set up', zh: '未配置' },
  ownerUnknown: {
    en: 'The platform did not say who owns this bot, so nobody is answered. Scan the QR code, or grant the app the permission application:application:readonly in the developer console and write to the bot again.',
    zh: '平台未告知此机器人的所有者，因此不会回应任何人。请扫码接入，或在开发者后台为应用开通 application:application:readonly 权限后再给机器人发消息。',
  },
  start: { en: 'Start', zh: '启动' },
  stop: { en: 'Stop', zh: '停止' },

  showQr: { en: 'Show QR code', zh: '显示二维码' },
  newQr: { en: 'New QR code', zh: '重新生成二维码' },
  qrLabel: { en: 'QR code', zh: '二维码' },
  feishuScan: {
    en: 'Scan the code with Feishu or Lark to create a bot. Whoever scans it becomes its owner.',
    zh: '用飞书或 Lark 扫码创建机器人。扫码的人即为它的所有者。',
  },
  wechatScan: {
    en: 'Scan the code with WeChat to log the bot in. Whoever scans it becomes its owner.',
    zh: '用微信扫码登录机器人。扫码的人即为它的所有者。',
  },
  qrWaiting: { en: 'Waiting for the scan…', zh: '等待扫码…' },
  qrScanned: { en: 'Scanned. Confirm on your phone.', zh: '已扫码，请在手机上确认。' },
  qrUserCode: { en: 'Verification code: {code}', zh: '验证码：{code}' },
  qrSuccess: { en: 'The bot is set up.', zh: '机器人已接入。' },
  qrExpired: { en: 'The QR code has expired.', zh: '二维码已过期。' },
  unreachable: {
    en: 'The service cannot be reached. Check your internet connection, then try again.',
    zh: '无法连接该服务，请检查网络后重试。',
  },
  qrDenied: { en: 'The request was declined on the phone.', zh: '已在手机上拒绝授权。' },

  mode: { en: 'How to connect', zh: '接入方式' },
  modeScan: { en: 'Scan a code', zh: '扫码接入' },
  modeManual: { en: 'Enter credentials', zh: '手动填写' },
  domain: { en: 'Platform', zh: '平台' },
  domainFeishu: { en: 'Feishu', zh: '飞书' },
  appId: { en: 'App ID', zh: 'App ID' },
  appSecret: { en: 'App Secret', zh: 'App Secret' },
  showSecret: { en: 'Show the secret', zh: '显示密钥' },
  hideSecret: { en: 'Hide the secret', zh: '隐藏密钥' },
  appIdRequired: { en: 'App ID required', zh: '请填写 App ID' },
  secretRequired: { en: 'App Secret required', zh: '请填写 App Secret' },
  save: { en: 'Save', zh: '保存' },
  saved: { en: 'Saved', zh: '已保存' },
  test: { en: 'Test connection', zh: '测试连接' },
  testOk: { en: 'The connection works', zh: '连接正常' },
  logOut: { en: 'Log out', zh: '退出登录' },

  feishuTipTitle: { en: 'Connect Feishu', zh: '接入飞书' },
  feishuTipText: {
    en: 'Let AI handle messages, schedules and docs right inside your Feishu chats.',
    zh: '让 AI 在飞书群里帮你处理消息、日程与文档。',
  },
  wechatTipTitle: { en: 'Connect WeChat', zh: '接入微信' },
  wechatTipText: {
    en: 'Bind WeChat and use AI to handle messages anytime, anywhere.',
    zh: '绑定微信，随时随地用 AI 帮你处理消息。',
  },
  connectNow: { en: 'Connect now', zh: '立即接入' },
});
