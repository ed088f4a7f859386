// What an open app shows and logs right now, as a text for the model.
import { foldWhitespace } from '../../contracts/authoring/request-text.ts';
import { callBridge } from '../../contracts/cli-bridge/client.ts';
import { isRecord, isText, recordOf } from '../../contracts/records.ts';
import { isTestRefusal } from '../../contracts/review/trial-errors.ts';
import { createTranslator, defineTexts, type Locale } from '../../contracts/texts/translator.ts';

const readTimeoutMs = 5000;

const texts = defineTexts({
  page: {
    en: '[What the app’s page shows now, its own console and error panels included]',
    zh: '【应用当前页面可见内容（含它自己的控制台/报错面板）】',
  },
  errors: { en: '[Runtime errors]', zh: '【运行时报错】' },
  logs: { en: '[Logs of the desktop]', zh: '【host 日志】' },
});

/** Empty if the desktop does not answer. */
export async function fetchAppRuntimeLogsForChat(
  appId: string,
  discoveryPath: string,
  locale: Locale,
) {
  const t = createTranslator({ evidence: texts }, () => locale);
  const options = { appId, discoveryPath, signal: AbortSignal.timeout(readTimeoutMs) };
  const [snapshot, logs] = await Promise.all([
    callBridge('runtimeSnapshot', { ...options, input: { includeScreenshot: false, tail: 40 } }),
    callBridge('logs', { ...options, input: { type: 'all', tail: 20 } }),
  ]);
  const { visual, visibleText, timeline } = recordOf(snapshot.json);
  const pageText = [recordOf(visual).visibleText, visibleText].find(isText) ?? '';
  const runtimeLines = entriesOf(timeline).map(entryText);
  const logLines = entriesOf(logs.json).map((entry) => {
    const text = entryText(entry).slice(0, 200);
    return text && `[${entry.source || entry.type || 'log'}] ${text}`;
  });
  return [
    section(t('evidence.page'), [pageText.trim().slice(0, 2600)]),
    section(t('evidence.errors'), runtimeLines, 8),
    section(t('evidence.logs'), logLines, 10),
  ]
    .filter(Boolean)
    .join('\n\n');
}

function entriesOf(value: unknown): Record<string, unknown>[] {
  const { entries } = recordOf(value);
  // A self-test refuses calls that the app may make otherwise. It shares the app's logs.
  const isReal = (entry: Record<string, unknown>) => !isTestRefusal(entryText(entry));
  return Array.isArray(entries) ? entries.filter(isRecord).filter(isReal) : [];
}

function entryText(entry: Record<string, unknown>): string {
  const { message, error, text, detail } = entry;
  // A runtime error is logged as a count with one sample.
  const [data, sample] = [recordOf(entry.data), recordOf(entry.sample)];
  const candidates = [message, error, text, detail, data.message, data.error, sample.message];
  return foldWhitespace(candidates.find(isText) ?? '');
}

function section(label: string, lines: string[], maxLines = 1): string {
  const kept = lines.filter(Boolean).slice(-maxLines);
  return kept.length > 0 ? [label, ...kept].join('\n') : '';
}
