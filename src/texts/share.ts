import { defineTexts } from '../../contracts/texts/translator.ts';

export const shareTexts = defineTexts({
  share: { en: 'Share', zh: '分享' },
  shareWhileShared: { en: 'Share (link sharing is on)', zh: '分享（链接分享已开启）' },
  title: { en: 'Share “{name}”', zh: '分享「{name}」' },
  linkTab: { en: 'Link', zh: '链接' },
  exportTab: { en: 'Export', zh: '导出' },

  intro: {
    en: 'Enable sharing below to generate share URLs.',
    zh: '点击下方按钮开启后生成分享链接。',
  },
  copy: { en: 'Copy link', zh: '复制链接' },
  copied: { en: 'Copied', zh: '已复制' },
  lan: { en: 'LAN', zh: '局域网' },
  wan: { en: 'Public', zh: '公网链接' },
  off: { en: 'Sharing is off', zh: '尚未开启分享' },
  unavailable: { en: 'Unavailable', zh: '不可用' },
  lanUnavailable: { en: 'Not reachable on the local network', zh: '局域网内无法访问' },
  on: {
    en: 'Link sharing is on. Stopping it makes current links inaccessible.',
    zh: '链接分享已开启，关闭后当前链接将不可访问。',
  },
  offline: { en: 'Not connected to the share relay', zh: '未连接到分享中继' },
  busy: { en: 'Working…', zh: '处理中…' },
  enable: { en: 'Enable link sharing', zh: '开启链接分享' },
  stop: { en: 'Stop sharing', zh: '关闭分享' },
  defaults: {
    en: 'Without a PIN, anyone with the link can use the app. Sharing ends when the link expires or you quit.',
    zh: '未设置 PIN 时，任何拿到链接的人都能使用应用。链接到期或退出程序后，分享即结束。',
  },
  withOptions: { en: 'Set mode and PIN…', zh: '设置模式和 PIN…' },
  qrCode: { en: 'QR code of the public link', zh: '公网链接的二维码' },
  scan: { en: 'Scan the code to open the app on a phone.', zh: '扫码即可在手机上打开应用。' },
  loopbackRelay: {
    en: 'Your relay has a loopback address, so this link opens only on this computer.',
    zh: '中继使用的是本机地址，此链接只能在这台电脑上打开。',
  },
  commonData: {
    en: 'All visitors have the same data. It is apart from yours: to see it, open the link yourself.',
    zh: '所有访客使用的是同一份数据，它与你的数据分开存放。要查看它，请你也打开此链接。',
  },
  missingDatabase: {
    en: 'This app keeps its data in a database that visitors don’t get, so it may not work for them.',
    zh: '此应用把数据存在访客无法使用的数据库中，访客可能无法正常使用它。',
  },
  dataOfTab: {
    en: 'What visitors enter can be seen by them alone, and is gone when they close the browser tab.',
    zh: '访客输入的内容只有自己能看到，关闭浏览器标签页后就会消失。',
  },
  commonDataRequest: {
    en: 'To change that, press Edit App and ask: “Let several people use this app together through a link.”',
    zh: '如需改变，请点击「修改应用」并输入：“让多人通过链接一起使用这个应用。”',
  },
  missingLibraries: {
    en: 'Visitors don’t get this app’s built-in libraries ({names}), so parts of it may not work for them.',
    zh: '访客无法加载此应用的内置库（{names}），部分功能可能无法使用。',
  },

  onlyHere: {
    en: 'This app shows web pages in its own tabs, which work only on your computer. It can’t be shared by a link.',
    zh: '此应用在自带的标签页中显示网页，只能在你的电脑上使用，无法通过链接分享。',
  },

  noRelay: { en: 'No share relay is set', zh: '尚未设置分享中继' },
  noRelayHelp: {
    en: 'Links reach your computer through a relay. To try one on this computer, run the command below; it prints the relay’s address. Then start KivoStrell with that address in the environment variable below.',
    zh: '访客通过中继访问你的电脑。如需在本机试用，请运行下面的命令，它会输出中继地址；然后将该地址填入下面的环境变量，再启动 KivoStrell。',
  },
  noRelayHosting: {
    en: 'To host a relay for real visitors, see packages/share-relay/README.md.',
    zh: '如需为外部访客部署中继，请参阅 packages/share-relay/README.md。',
  },
  disabled: {
    en: 'Link sharing is switched off by KIVOSTRELL_SHARE_DISABLED.',
    zh: '链接分享已被 KIVOSTRELL_SHARE_DISABLED 关闭。',
  },
  failed: {
    en: 'Link sharing could not start. Check KIVOSTRELL_SHARE_TUNNEL_URL and the other share settings, then restart.',
    zh: '链接分享未能启动。请检查 KIVOSTRELL_SHARE_TUNNEL_URL 等分享设置后重启。',
  },

  exportIntro: {
    en: 'Save the app as a .kivo file that others can import. Your data in the app is not included.',
    zh: '将应用保存为可供他人导入的 .kivo 文件，其中不含你在应用里的数据。',
  },
  includePromptHistory: { en: 'Include the prompt history', zh: '包含提示词历史' },
  includeConfig: { en: 'Include my configuration, secrets too', zh: '包含我的配置（含密钥）' },
  exportsVersion: { en: 'The file holds version {version}.', zh: '文件包含 {version} 版。' },
  exportedVersion: {
    en: '“{name}” was exported at version {version}',
    zh: '已导出「{name}」{version} 版',
  },
  exportedApp: { en: '“{name}” was exported', zh: '已导出「{name}」' },
  exportedTo: {
    en: 'The file is at {path}. It holds the app without what you have saved in it.',
    zh: '文件位于 {path}，其中不含你在应用里保存的数据。',
  },
  exportUnmerged: {
    en: 'The Branch has changes (version {version}) that aren’t merged yet and aren’t in the file.',
    zh: '分支应用（{version} 版）中有尚未合并的修改，文件不包含这些修改。',
  },
  exportFile: { en: 'Export .kivo file', zh: '导出 .kivo 文件' },
  exported: { en: '✓ Exported: {fileName}', zh: '✓ 导出成功：{fileName}' },
  exportFailed: { en: 'Export failed. Please try again.', zh: '导出失败，请稍后重试。' },

  sharedApps: { en: 'Sharing Apps', zh: '正在分享应用' },
  sharedCount: { en: '{count} apps sharing', zh: '{count} 个应用正在分享' },
  oneShared: { en: '1 app sharing', zh: '1 个应用正在分享' },
  loading: { en: 'Loading...', zh: '正在读取...' },
  noneShared: { en: 'No apps are currently being shared.', zh: '当前没有正在分享的应用。' },
  current: { en: 'Current', zh: '当前' },
  stopRow: { en: 'Stop', zh: '关闭分享' },
  stopping: { en: 'Stopping...', zh: '关闭中...' },
  loadFailed: { en: 'Failed to load shared apps.', zh: '读取分享列表失败。' },
  stopFailed: { en: 'Failed to stop sharing.', zh: '关闭分享失败。' },
});

export const shareWizardTexts = defineTexts({
  title: { en: 'Share by link', zh: '通过链接分享' },
  mode: { en: 'What may visitors do?', zh: '访客可以做什么？' },
  readonly: { en: 'View only', zh: '仅查看' },
  readonlyDetail: {
    en: 'They can open the app but save nothing.',
    zh: '可以打开应用，但不能保存任何内容。',
  },
  collab: { en: 'Collaborate', zh: '协作' },
  collabDetail: {
    en: 'They can enter and change things, but never your data.',
    zh: '可以输入和修改内容，但不会改动你的数据。',
  },
  'private-only': { en: 'Collaborate, with a PIN', zh: '凭 PIN 协作' },
  'private-onlyDetail': {
    en: 'The same rights as Collaborate, for those who know the PIN that you set below.',
    zh: '权限与「协作」相同，但访客需要输入你在下方设置的 PIN。',
  },
  lifetime: { en: 'How long does the link last?', zh: '链接有效多久？' },
  '24h': { en: '24 hours', zh: '24 小时' },
  '7d': { en: '7 days', zh: '7 天' },
  never: { en: 'The relay’s default', zh: '中继的默认时长' },
  pin: { en: 'PIN', zh: 'PIN' },
  optionalPin: { en: 'PIN (optional)', zh: 'PIN（可选）' },
  pinDetail: {
    en: 'Visitors need it to read or save data. The app’s pages load without it.',
    zh: '访客读取或保存数据时需要输入；打开应用页面则不需要。',
  },
  cancel: { en: 'Cancel', zh: '取消' },
  confirm: { en: 'Start sharing', zh: '开始分享' },
});

export const shareBarTexts = defineTexts({
  label: { en: 'Link sharing', zh: '链接分享' },
  shared: { en: 'Shared', zh: '分享中' },
  start: { en: 'Share…', zh: '分享…' },
  hide: { en: 'Hide this bar', zh: '隐藏此栏' },
  more: { en: 'Links and activity', zh: '链接与动态' },
  countdownSuffix: { en: 'left', zh: '后到期' },
  countdownExpired: { en: 'Expired', zh: '已到期' },
  renew: { en: 'Extend by 24 hours', zh: '延长 24 小时' },
  rotate: { en: 'Replace the token and disconnect visitors', zh: '更换令牌并断开访客' },
  rotated: {
    en: 'Token replaced; the link still works. Connections closed: {count}',
    zh: '令牌已更换，链接仍然有效。已断开连接数：{count}',
  },
  stopped: {
    en: 'Sharing stopped. Connections closed: {count}',
    zh: '分享已关闭。已断开连接数：{count}',
  },
  stopTitle: { en: 'Stop sharing this app?', zh: '关闭此应用的分享？' },
  stopBody: {
    en: 'Connected visitors are cut off at once, and the link stops working for good.',
    zh: '已连接的访客会立即断开，链接将永久失效。',
  },
  reminder: { en: 'This link expires within the hour.', zh: '此链接将在一小时内到期。' },
});

export const shareActivityTexts = defineTexts({
  title: { en: 'Recent activity', zh: '最近动态' },
  refresh: { en: 'Refresh', zh: '刷新' },
  empty: { en: 'No visitor has read or saved anything yet.', zh: '还没有访客读取或保存数据。' },
  viewAll: { en: 'View all', zh: '查看全部' },
  modalTitle: { en: 'Visitor activity', zh: '访客动态' },
  exportCsv: { en: 'Export CSV', zh: '导出 CSV' },
  time: { en: 'Time', zh: '时间' },
  method: { en: 'Method', zh: '方法' },
  status: { en: 'Status', zh: '状态' },
  session: { en: 'Session', zh: '会话' },
});

export const receiveCodeTexts = defineTexts({
  open: { en: 'Enter a receive code…', zh: '输入接收码…' },
  notAvailable: { en: 'Not available yet', zh: '暂未开通' },
  title: { en: 'Receive an app', zh: '接收应用' },
  body: {
    en: 'No service for six-digit codes is available yet. Ask the sender for a .kivo file.',
    zh: '六位接收码服务暂未开通，请向对方索取 .kivo 文件。',
  },
  code: { en: 'Receive code', zh: '接收码' },
  placeholder: '000000',
  connecting: { en: 'Connecting…', zh: '连接中…' },
  failed: { en: 'Could not receive the app', zh: '无法接收应用' },
  submit: { en: 'Receive', zh: '接收' },
  addKivoApp: { en: 'Open a .kivo file…', zh: '打开 .kivo 文件…' },
});
