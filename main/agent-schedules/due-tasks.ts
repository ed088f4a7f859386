// The tasks that the user has had the agent schedule. The chat in which they did so does them: the main chat,
// or their own chat with a bot.
import type { PushStore } from '@kivostrell/kivoagent';
import { MAIN_CHAT_APP_ID } from '../../contracts/engine/vocabulary.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { createTranslator, defineTexts } from '../../contracts/texts/translator.ts';
import { findDesktop } from '../core/desktop.ts';
import { getMainWindow, showMainWindow } from '../core/main-window.ts';
import { readMainWindowLocale } from '../core/page-locale.ts';
import { readFeishuConfig, readSavedRuntime } from '../feishu/config.ts';
import { findFeishuSupervisor } from '../feishu/entry.ts';
import type { DueTask } from '../im/due-task.ts';
import { pushToShell } from '../ipc/push.ts';
import { resolveRuntimeFromDisk } from '../wechat/config.ts';
import { findWechatSupervisor } from '../wechat/entry.ts';

const task = defineTexts({
  title: { en: 'A scheduled task is due', zh: '有一个定时任务到时间了' },
  // A conversation that begins with it is named after its first words.
  message: {
    en: '⏰ {task}\n\nIt is time for this scheduled task.',
    zh: '⏰ {task}\n\n定时任务到时间了。',
  },
});

const RETRY_DELAY_MS = 60_000;

/** Those that a bot is taking over. */
const leaving = new Set<string>();

export async function deliverDueTasks(store: PushStore): Promise<void> {
  if (!getMainWindow()) return;
  const locale = await readMainWindowLocale();
  const t = createTranslator({ task }, () => locale);
  const onClick = () => void showMainWindow().catch(() => {});
  for (const { id, payload_json } of store.getPendingPayloads(MAIN_CHAT_APP_ID)) {
    const { text, context } = JSON.parse(payload_json);
    const message = t('task.message', { task: text });
    const holdsOthersText = context?.holdsOthersText === true;
    const bot = findBot(context?.messenger);
    if (bot === 'connecting' || leaving.has(id)) continue;
    const settle = () => {
      store.markDelivered([id]);
      findDesktop()?.notify({ title: t('task.title'), body: text, onClick });
    };
    if (bot) {
      leaving.add(id);
      bot
        .doTask({ id, task: text, message, holdsOthersText })
        .then(settle)
        .catch((error) => {
          console.warn('[agent-schedules] a bot did not take a task:', messageOf(error));
          setTimeout(() => deliverDueTasks(store).catch(() => {}), RETRY_DELAY_MS).unref();
        })
        .finally(() => leaving.delete(id));
    } else {
      settle();
      pushToShell('kivoagent:task-due', { message, holdsOthersText });
    }
  }
}

interface Bot {
  status: { state: string; ownerUnknown?: boolean };
  doTask(due: DueTask): Promise<void>;
}

/** Undefined for a task of the main chat, which also does those of a bot that is off. */
function findBot(messenger: unknown): Bot | 'connecting' | undefined {
  const isWechat = messenger === 'wechat';
  if (!isWechat && messenger !== 'feishu') return undefined;
  const config = isWechat ? resolveRuntimeFromDisk() : readSavedRuntime() && readFeishuConfig();
  const bot: Bot | undefined = isWechat ? findWechatSupervisor() : findFeishuSupervisor();
  const { state, ownerUnknown } = bot?.status ?? {};
  if (!config?.enabled || state === 'error' || ownerUnknown) return undefined;
  return state === 'connected' ? bot : 'connecting';
}
