// A reminder whose time passed while the computer was off or asleep names that time.
import type { DueJob } from '@kivostrell/kivoagent';
import { createTranslator, defineTexts } from '../../contracts/texts/translator.ts';
import { readMainWindowLocale } from '../core/page-locale.ts';

const lateMs = 5 * 60_000;

const task = defineTexts({
  late: { en: '{task} (it was due on {time})', zh: '{task}（原定时间：{time}）' },
});

export async function describeTask({ prompt, dueAt }: DueJob): Promise<string> {
  if (Date.now() - dueAt.getTime() < lateMs) return prompt;
  const locale = await readMainWindowLocale();
  const time = dueAt.toLocaleString(locale, { dateStyle: 'full', timeStyle: 'short' });
  return createTranslator({ task }, () => locale)('task.late', { task: prompt, time });
}
