import { defineTexts } from '../../contracts/texts/translator.ts';

/** Importing and exporting app packages, and the dialogs that ask before an install. */
export const installTexts = defineTexts({
  cancel: { en: 'Cancel', zh: '取消' },
  close: { en: 'Close', zh: '关闭' },
  importFailed: { en: 'Could not import “{name}”', zh: '无法导入「{name}」' },
  importFailedText: {
    en: 'Nothing was installed. If the reason lies in the app, pass it on to its author:\n\n{reason}',
    zh: '未安装任何内容。如果原因在应用本身，请转告它的作者：\n\n{reason}',
  },
  exportFailed: { en: 'Could not export “{name}”', zh: '无法导出「{name}」' },
  notAPackage: { en: 'This file is not a valid app package.', zh: '此文件不是有效的应用包。' },
  legacyRefused: {
    en: 'This older package cannot be installed: its page failed the safety check, or it still needs setup.',
    zh: '无法安装这个旧版应用包：页面未通过安全检查，或仍需配置。',
  },
  needsDesktop: { en: 'This needs the desktop program.', zh: '此操作需要桌面程序。' },

  previewTitle: { en: 'Install preview', zh: '安装预览' },
  previewGoal: { en: 'Purpose', zh: '用途' },
  previewComponents: { en: 'Uses', zh: '使用' },
  previewLayout: { en: 'Contents', zh: '内容' },
  previewAssumptions: { en: 'Good to know', zh: '须知' },
  previewWarnings: { en: 'Warnings', zh: '警告' },
  previewDetails: { en: 'Details', zh: '详情' },
  previewApproach: { en: 'Approach', zh: '安装方式' },
  previewBindingSummary: { en: 'Data', zh: '数据' },
  previewStatic: 'Static:',
  previewDynamic: 'Dynamic:',
  previewConstraints: 'Constraints',
  previewConfirm: { en: 'Install', zh: '安装' },
  previewCancel: { en: 'Cancel', zh: '取消' },

  planContents: { en: '{size} in {count} files', zh: '{count} 个文件，共 {size}' },
  planOneFile: { en: '{size} in 1 file', zh: '1 个文件，共 {size}' },
  planUnverified: {
    en: 'Only install apps from people you trust.',
    zh: '请只安装来自可信来源的应用。',
  },
  planReplaces: {
    en: 'Replaces version {version} of “{name}”. The app keeps its data.',
    zh: '将替换「{name}」{version} 版，应用数据会保留。',
  },
  planInherits: {
    en: 'Gets the data of an app that you have deleted.',
    zh: '将获得你已删除的应用所留下的数据。',
  },
  planBeside: {
    en: 'Is installed beside your app “{name}”, which has the same id.',
    zh: '你的应用「{name}」使用相同的 ID，此应用将与它并存安装。',
  },
  planUnclear: {
    en: 'Your app “{name}” has the same id. You will be asked whether to replace it.',
    zh: '你的应用「{name}」使用相同的 ID，稍后会询问是否替换它。',
  },
  planDowngrade: {
    en: 'This is older than the installed version {version}.',
    zh: '此版本低于已安装的 {version} 版。',
  },
  planApproach: {
    en: 'Every file is verified, then the app is placed in its editable branch copy. If anything fails, nothing changes.',
    zh: '先校验每个文件，再把应用放入可编辑的分支副本。任何一步失败都不会留下改动。',
  },

  consentTitle: { en: 'Capability authorization', zh: '应用授权请求' },
  sensitiveCount: { en: '{count} sensitive', zh: '{count} 项敏感' },
  sourceFile: { en: 'Local file', zh: '本地导入' },
  sourceMarketplace: { en: 'KivoHub', zh: 'Kivo集市' },
  sourceAi: { en: 'AI-generated', zh: 'AI 生成' },
  sourcePreset: { en: 'Preset', zh: '预装' },
  sourceUnknown: { en: 'Unknown', zh: '未知来源' },
  consentPlain: {
    en: 'What “{name}” may do once it is installed:',
    zh: '安装后，「{name}」可以：',
  },
  consentAdded: {
    en: 'What “{name}” may also do in this version:',
    zh: '在此版本中，「{name}」还可以：',
  },
  consentIntro: {
    en: 'This app declares the following capabilities. Items in warning colour require an independent confirmation tick.',
    zh: '此应用声明使用以下能力。标有警告色的项需要你单独勾选确认。',
  },
  consentRequired: { en: 'Independent consent required', zh: '需独立同意' },
  auditRequired: { en: 'audit-required', zh: '审计已开启' },
  unknownToEngine: { en: 'unknown to engine', zh: '引擎未识别' },
  otherDeclarations: { en: 'Other declarations', zh: '其他声明' },
  unknownCapability: { en: 'unknown', zh: '未知' },
  continueInstall: { en: 'Continue install', zh: '继续安装' },

  mcpTitle: { en: 'MCP capability approval', zh: '审批 MCP 能力' },
  mcpReads: {
    en: 'Your agent will be able to read what “{name}” holds.',
    zh: '你的智能体将可以读取「{name}」中的内容。',
  },
  mcpChanges: {
    en: 'Your agent will be able to read what “{name}” holds and, after asking you, to change it.',
    zh: '你的智能体将可以读取「{name}」中的内容，并在询问你之后进行修改。',
  },
  mcpPlainPublic: {
    en: 'Other programs on this computer can use it too.',
    zh: '这台电脑上的其他程序也可以使用它。',
  },
  riskHigh: { en: 'HIGH', zh: '高风险' },
  riskMedium: { en: 'MEDIUM', zh: '中风险' },
  riskLow: { en: 'LOW', zh: '低风险' },
  verified: { en: '✓ Verified', zh: '✓ 已验证' },
  community: { en: 'Community', zh: '社区作者' },
  unknownPublisher: { en: '? Unknown publisher', zh: '? 未知发布者' },
  mcpSummary: {
    en: 'This app wants to expose {count} internal {tools} to KivoAgent{publicPart}.',
    zh: '此应用希望对 KivoAgent 暴露 {count} 个内部{tools}{publicPart}。',
  },
  mcpPublicPart: {
    en: ' and {count} public {tools} to external Claude CLI',
    zh: '、对外部 Claude CLI 暴露 {count} 个公开{tools}',
  },
  tool: { en: 'tool', zh: '工具' },
  tools: { en: 'tools', zh: '工具' },
  internalProvider: { en: 'INTERNAL — {name}', zh: '内部 — {name}' },
  publicProvider: { en: 'PUBLIC — {name}', zh: '公开 — {name}' },
  since: 'since {date}',
  deprecated: '(deprecated)',
  noTools: { en: '(no tools)', zh: '(无工具)' },
  publicWarning: {
    en: '⚠ Public tools will be discoverable by external MCP clients (e.g. Claude CLI). After install approval, you will be prompted again on first external listen (two-phase confirmation).',
    zh: '⚠ 公开工具会被外部 Claude CLI 等 MCP 客户端发现并调用。批准安装后，首次外部监听时还会再次确认（双时点机制）。',
  },
  denyInstall: { en: 'Deny & cancel install', zh: '拒绝并取消安装' },
  approveInstall: { en: 'Approve & continue', zh: '批准并继续' },

  exposeTitle: { en: 'First external exposure confirmation', zh: '首次对外暴露确认' },
  exposeOnConnection: {
    en: 'External client {client} is trying to connect to public MCP tools exposed by {app}. This is the first external connection — second confirmation required.',
    zh: '外部客户端 {client} 正在尝试连接 {app} 暴露的公开 MCP 工具。这是首次外部连接，需要二次确认。',
  },
  unidentified: { en: '(unidentified)', zh: '(未识别)' },
  publisher: { en: 'Publisher', zh: '发布者' },
  unspecified: { en: '(unspecified)', zh: '(未填)' },
  unknownTrust: { en: '? Unknown', zh: '? 未知' },
  exposedSince: { en: 'Exposed since', zh: '暴露起点' },
  exposeSummary: {
    en: "If approved, this app will continuously accept external MCP client connections ({count} {tools}). An audit event will be written to the app's feedback log.",
    zh: '批准后此应用将持续接受外部 MCP 客户端连接（共 {count} 个{tools}）。审计事件会记入应用 feedback log。',
  },
  denyExposure: { en: 'Deny external exposure', zh: '拒绝外部暴露' },
  approveExposure: { en: 'Approve & allow', zh: '批准并允许连接' },
});
