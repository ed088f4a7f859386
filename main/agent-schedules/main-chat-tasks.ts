// The tasks that the user has had the main chat's agent schedule. The chat itself does them.
import type { PushStore } from '@kivostrell/kivoagent';
import { MAIN_CHAT_APP_ID } from '../../contracts/engine/vocabulary.ts';
import { findDesktop } from '../core/desktop.ts';
import { getMainWindow, showMainWindow } from '../core/main-window.ts';
import { readMainWindowLocale } from '../core/page-locale.ts';
import { pushToShell } from '../ipc/push.ts';

const titles = { en: 'A scheduled task is due', zh: '有一个定时任务到时间了' };

export async function deliverDueTasks(store: PushStore): Promise<void> {
  if (!getMainWindow()) return;
  const locale = await readMainWindowLocale();
  const onClick = () => void showMainWindow().catch(() => {});
  for (const { id, payload_json } of store.getPendingPayloads(MAIN_CHAT_APP_ID)) {
    store.markDelivered([id]);
    const { text: task, context } = JSON.parse(payload_json);
    pushToShell('kivoagent:task-due', { task, holdsOthersText: context?.holdsOthersText === true });
    findDesktop()?.notify({ title: titles[locale], body: task, onClick });
  }
}
