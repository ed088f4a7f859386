import { defineTexts } from '../../contracts/texts/translator.ts';

export const modelConfigTexts = defineTexts({
  connectionLabel: { en: 'API Connection', zh: 'API 连接' },
  noProviderSelected: { en: 'No provider selected', zh: '未选择服务商' },
  fillApiKey: { en: 'Fill API Key first', zh: '请先填 API Key' },
  fillAddressAndKey: { en: 'Fill Base URL and API Key first', zh: '请先填 Base URL 和 API Key' },
  connected: { en: 'connected', zh: '连通' },
  connectedSlowly: { en: 'connected but slow', zh: '连通但慢' },
  connectionFailed: { en: 'connection failed', zh: '连接失败' },
  chatFailed: {
    en: 'endpoint reachable but chat failed (status {status})',
    zh: 'endpoint 存在但 chat 失败 (status {status})',
  },
  testFailed: { en: 'Connection test failed: {reason}', zh: '连接测试失败：{reason}' },
  hostUnknown: { en: 'the host name does not exist', zh: '域名不存在' },
  lookupFailed: {
    en: 'the host name could not be looked up; check the network',
    zh: '域名解析失败，请检查网络',
  },
  nothingListens: { en: 'nothing listens at this address', zh: '此地址没有服务在运行' },
  connectionClosed: { en: 'the connection was closed', zh: '连接被关闭' },
  hostUnreachable: { en: 'the host cannot be reached', zh: '无法连接到该主机' },
  networkUnreachable: { en: 'the network cannot be reached', zh: '网络不可用' },
  timedOut: { en: 'timeout after {ms}ms', zh: '{ms} 毫秒内没有应答' },
  balanceUsedUp: {
    en: 'your balance with this provider is used up',
    zh: '接口余额不足，请先在服务商处充值后再试',
  },
  invalidKey: {
    en: 'the API key contains characters that no key can have, such as full-width letters',
    zh: 'API Key 含有无效字符（例如全角字符），请重新粘贴',
  },
  saveFailed: { en: 'Save failed, please try again', zh: '保存失败，请重试' },
  providersRefreshed: { en: 'The provider list is up to date', zh: '服务商列表已是最新' },
  providersNotRefreshed: {
    en: 'The provider list could not be refreshed',
    zh: '服务商列表刷新失败',
  },
});
