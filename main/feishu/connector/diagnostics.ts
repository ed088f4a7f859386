import type { LarkClient } from '@kivostrell/feishu-bridge';
import type { FeishuInput } from '../../../contracts/app-bridge/actions/feishu.ts';
import { readFeishuConnectorBindingStatus } from '../config.ts';
import { getActiveFeishuCredential, getFeishuSupervisor } from '../current-bot.ts';
import { listChatMembers, listChats } from '../lark/chats.ts';
import { makeLarkClient } from '../lark/client.ts';
import { failure, failureOf } from './replies.ts';
import { getConnectorTranslator } from './texts.ts';

const NOT_PROBED = failure('not probed');

/** Works with a saved bot too, without starting it. */
export async function getFeishuConnectorDiagnostics(input: FeishuInput<'diagnostics.run'>) {
  const t = await getConnectorTranslator();
  const { status, runtime } = getFeishuSupervisor();
  const binding = readFeishuConnectorBindingStatus();
  const saved = binding.config;
  const credential = getActiveFeishuCredential();
  const hints = [
    !credential && t('binding.noCredential'),
    credential?.source === 'persisted' && t('binding.probedWithSaved'),
    runtime && saved && runtime.appId !== saved.appId && t('binding.otherAppRuns'),
  ];
  return {
    ok: true,
    generatedAt: new Date().toISOString(),
    status,
    binding,
    runtime: runtime
      ? {
          accountId: runtime.accountId,
          appId: runtime.appId,
          domain: runtime.domain,
          hasSecret: true,
        }
      : null,
    activeCredentialSource: credential?.source ?? 'none',
    runtimeMatchesPersisted:
      runtime && saved ? runtime.appId === saved.appId && runtime.domain === saved.domain : null,
    ...(credential
      ? await runProbes(makeLarkClient(credential), credential.appId, input.sampleChatId)
      : { bot: NOT_PROBED, chats: NOT_PROBED, chatMembers: NOT_PROBED }),
    hints: hints.filter(Boolean),
  };
}

async function runProbes(client: LarkClient, appId: string, sampleChatId: string | undefined) {
  const succeeded = <Result>(result: Result) => ({ ok: true as const, ...result });
  const bot = await client
    .request<{ bot: { open_id?: string; app_name?: string } }>({
      method: 'GET',
      url: '/open-apis/bot/v3/info',
    })
    .then(({ bot }) => ({ app_id: appId, bot_open_id: bot?.open_id, bot_name: bot?.app_name }))
    .then(succeeded, failureOf('botInfo'));
  const chats = await listChats(client, { pageSize: 10 }).then(succeeded, failureOf('listChats'));
  const chatId = sampleChatId || (chats.ok && chats.chats.find((chat) => chat.chatId)?.chatId);
  const chatMembers = chatId
    ? await listChatMembers(client, chatId, {}).then(succeeded, failureOf('listChatMembers'))
    : failure('no chat_id available for member probe');
  return { bot, chats, chatMembers };
}
