import { defineTexts } from '../../contracts/texts/translator.ts';

export const toolConsentTexts = defineTexts({
  agentWants: { en: 'KivoAgent wants to call', zh: 'KivoAgent 想调用工具' },
  appWants: { en: 'The app “{app}” wants to call', zh: '应用“{app}”想调用工具' },
  outsideWants: { en: 'An outside client wants to call', zh: '外部客户端想调用工具' },
  readsAll: {
    en: 'Your answer counts for all data that “{app}” lets other apps read.',
    zh: '你的选择适用于“{app}”允许其他应用读取的全部数据。',
  },
  agentWaits: { en: '⏸ Agent will wait for your decision', zh: '⏸ Agent 等待你的回复后才会继续' },
  morePending: { en: '+{count} more pending', zh: '另有 {count} 个待确认' },
  once: { en: 'Allow once', zh: '只允许这一次' },
  session: { en: 'Allow this session', zh: '本次会话内允许' },
  always: { en: 'Always allow', zh: '总是允许' },
  deny: { en: 'Deny', zh: '拒绝' },
});
