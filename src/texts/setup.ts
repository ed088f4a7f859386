import { defineTexts } from '../../contracts/texts/translator.ts';

/** The screens on which a model route is set up, and the switch between saved ones. */
export const setupTexts = defineTexts({
  welcomeTitle: { en: 'Welcome to KivoStrell', zh: '欢迎使用 KivoStrell' },
  welcomeText: {
    en: 'Configure your AI model to enable app generation, or skip for later.',
    zh: '配置 AI 模型以启用应用生成功能，或跳过稍后配置。',
  },
  modelSettings: { en: 'Model settings', zh: '模型设置' },
  modelSettingsText: {
    en: 'Choose a provider, paste its key, and start.',
    zh: '选择服务商，粘贴密钥，即可开始。',
  },
  setupModes: { en: 'How to connect', zh: '连接方式' },
  officialKeyMode: { en: 'Official Key', zh: '官方密钥' },
  connectionMode: { en: 'API Connection', zh: 'API 连接' },

  provider: { en: 'AI Provider', zh: 'AI 服务商' },
  selectProvider: { en: 'Select AI provider', zh: '请选择 AI 服务商' },
  searchProviders: { en: 'Search providers, region, or ID', zh: '搜索服务商、地区或 ID' },
  noMatchingProviders: { en: 'No matching providers', zh: '没有匹配的服务商' },
  chinaRegion: { en: 'CN', zh: '国内推荐' },
  globalRegion: { en: 'VPN', zh: '需翻墙' },
  refreshProviders: { en: 'Force refresh AI provider list', zh: '强制刷新 AI 服务商列表' },
  getKey: { en: 'Quick get key', zh: '快速获取密钥' },
  pickProviderFirst: { en: 'Pick a provider first', zh: '请先选择服务商' },

  apiKey: 'API Key',
  showKey: { en: 'Show the key', zh: '显示密钥' },
  hideKey: { en: 'Hide the key', zh: '隐藏密钥' },
  detectedProvider: { en: '✓ Detected: {provider}', zh: '✓ 已识别: {provider}' },
  localKeyHint: {
    en: 'A local server takes any text as its key.',
    zh: '本地服务器接受任意文本作为密钥。',
  },
  keyRefused: {
    en: 'This key was refused. Check that it is complete and still valid.',
    zh: '密钥被拒绝。请检查密钥是否完整、是否仍然有效。',
  },

  model: { en: 'Model', zh: '模型' },
  fetchingModels: { en: 'fetching...', zh: '获取中...' },
  noModelList: { en: 'no list: type the name', zh: '未获取到列表，请填写名称' },
  refreshModels: { en: 'Refresh the model list', zh: '刷新模型列表' },
  selectModel: { en: 'Select model', zh: '请选择模型' },
  searchModels: { en: 'Search model IDs', zh: '搜索模型 ID' },
  noMatchingModels: { en: 'No matching models', zh: '没有匹配的模型' },
  addModel: {
    en: 'Model "{model}" not found. Click to add it.',
    zh: '未找到模型 “{model}”，点击加入列表',
  },
  modelPlaceholder: { en: 'The name of a model, e.g. llama3.2', zh: '模型名称，例如 llama3.2' },

  baseUrl: 'Base URL',
  addressCorrected: { en: 'Corrected from {address}', zh: '已从 {address} 更正' },

  currentProtocol: { en: 'Protocol:', zh: '当前协议:' },
  protocol: { en: 'Protocol:', zh: '协议:' },
  protocolGuessed: { en: '· auto-guess', zh: '· 自动猜测' },
  change: { en: 'Change', zh: '更改' },
  protocols: { en: 'Protocols', zh: '协议' },
  protocolReachable: { en: 'reachable', zh: '可达' },
  protocolProbing: { en: 'probing', zh: '探测中' },
  protocolIdle: { en: 'idle', zh: '未测' },
  protocolHinted: { en: '· hinted', zh: '· 你的输入' },
  protocolFromCatalog: '· catalog',
  endpointUp: { en: '· endpoint up', zh: '· endpoint 在' },
  ownPaths: { en: 'Try a path of your own', zh: '尝试自定义路径' },
  ownPath: { en: 'Path for {protocol}', zh: '{protocol} 的路径' },
  probe: { en: 'Probe', zh: '探测' },
  probeProgress: { en: 'Trying what this address speaks', zh: '正在探测此地址支持的协议' },
  noUsableProtocol: {
    en: 'Nothing answered a chat at this address. Check the address and the model, or choose a protocol yourself.',
    zh: '此地址没有返回对话。请检查地址和模型，或自行选择协议。',
  },

  saveAndStart: { en: 'Save & Start', zh: '保存并开始' },
  configured: { en: '✓ Configured', zh: '✓ 配置成功' },
  checkConnection: {
    en: 'Check the address and your internet connection. Some providers can only be reached through a VPN.',
    zh: '请检查地址和网络连接。部分服务商需要翻墙才能访问。',
  },
  checkLocalServer: {
    en: 'Check that the server is running, and that the address is right.',
    zh: '请检查服务器是否已启动、地址是否正确。',
  },
  addressMoved: {
    en: 'This address leads on to another one. Check that it begins with https:// and is complete.',
    zh: '此地址会跳转到别处。请检查它是否以 https:// 开头、是否完整。',
  },
  checkModel: {
    en: 'Check the name of the model, or choose another one.',
    zh: '请检查模型名称，或换一个模型。',
  },
  checkBalance: {
    en: 'Wait a moment and try again, or check your balance with the provider.',
    zh: '请稍后重试，或到服务商处查看余额。',
  },
  tryAgainSoon: {
    en: 'The server is there, but the model gave no answer. It may still be loading: try again in a moment.',
    zh: '服务器已连接，但模型没有应答。模型可能仍在加载，请稍后再试。',
  },
  saveUnchecked: { en: 'Save anyway (skip validation)', zh: '仍要保存（跳过校验）' },
  skipSetup: { en: 'Skip for now', zh: '跳过，稍后配置' },
  testingConnection: { en: 'Testing the connection...', zh: '正在测试连接...' },
  missingProvider: { en: 'Choose your AI provider to begin.', zh: '先选择 AI 服务商。' },
  missingKey: {
    en: 'Paste your API key. “Quick get key” shows where to find it.',
    zh: '粘贴 API Key。不知道在哪里？点击“快速获取密钥”。',
  },
  missingAddress: { en: 'Enter the address that you were given.', zh: '填写服务地址。' },
  invalidAddress: {
    en: 'The base URL is no web address. One looks like https://api.example.com/v1.',
    zh: 'Base URL 不是有效的网址，正确格式如 https://api.example.com/v1。',
  },
  missingConnectionKey: { en: 'Enter the API key.', zh: '填写 API Key。' },
  missingModel: { en: 'Choose a model.', zh: '选择模型。' },

  savedConfigs: { en: 'Saved configs', zh: '已保存配置' },
  noSavedConfigs: { en: 'No saved configs yet', zh: '暂无已保存的配置' },
  deleteConfig: { en: 'Delete', zh: '删除' },
  deleteFailed: { en: 'It could not be deleted.', zh: '删除失败。' },
  configInUse: { en: 'In use', zh: '使用中' },
  deleteUsedConfig: { en: 'Delete the model in use?', zh: '删除正在使用的模型？' },
  deleteUsedConfigDetail: {
    en: 'Its key is deleted, too. The agent stops, and has no model until you connect one.',
    zh: '其密钥也会被删除。智能体将停止，重新连接模型后才能继续使用。',
  },
  unknownProtocol: { en: 'Unknown protocol', zh: '协议未知' },
  defaultEndpoint: { en: 'Default endpoint', zh: '默认端点' },
  noKey: { en: 'No key', zh: '无密钥' },
  withKey: { en: 'With key', zh: '含密钥' },
  keyFingerprint: 'Key #{digits}',
  usedOn: { en: 'Used {date}', zh: '{date} 使用' },
  switchModel: { en: 'Switch the model', zh: '切换模型' },
  engineNotStarted: {
    en: 'The agent cannot start with that one: check it in the model settings.',
    zh: '智能体无法用该配置启动，请在模型设置中检查。',
  },
  savedKeyMissing: {
    en: 'Its key is lost: enter it again in the model settings.',
    zh: '该配置的密钥已丢失，请在模型设置中重新填写。',
  },
  switchFailed: {
    en: 'The switch failed, so the model stays as it was. {reason}',
    zh: '切换失败，仍使用原来的模型。{reason}',
  },
});
