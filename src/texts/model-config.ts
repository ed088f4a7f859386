import { pair } from './pair.ts';

/** What the set-up of a model answers; the screens' own texts stand with the screens. */
export const modelConfigTexts = pair({
  en: {
    connectionLabel: 'API Connection',
    noProviderSelected: 'No provider selected',
    fillApiKey: 'Fill API Key first',
    fillAddressAndKey: 'Fill Base URL and API Key first',
    connected: 'connected',
    connectedSlowly: 'connected but slow',
    connectionFailed: 'connection failed',
    chatFailed: 'endpoint reachable but chat failed (status %s)',
    testFailed: 'Connection test failed: %s',
    saveFailed: 'Save failed, please try again',
    providersRefreshed: 'The provider list is up to date',
    providersNotRefreshed: 'The provider list could not be refreshed',
  },
  zh: {
    connectionLabel: 'API 连接',
    noProviderSelected: '未选择服务商',
    fillApiKey: '请先填 API Key',
    fillAddressAndKey: '请先填 Base URL 和 API Key',
    connected: '连通',
    connectedSlowly: '连通但慢',
    connectionFailed: '连接失败',
    chatFailed: 'endpoint 存在但 chat 失败 (status %s)',
    testFailed: '连接测试失败：%s',
    saveFailed: '保存失败，请重试',
    providersRefreshed: '服务商列表已是最新',
    providersNotRefreshed: '服务商列表刷新失败',
  },
});
