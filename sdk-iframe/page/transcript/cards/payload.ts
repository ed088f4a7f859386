// Reads the fields of a card's payload, which the model may have written.
import { redactForDisplay } from '../../../../contracts/authoring/redact.ts';
import { foldWhitespace } from '../../../../contracts/authoring/request-text.ts';
import { isRecord, listOf } from '../../../../contracts/records.ts';
import { t } from '../../texts/catalog.ts';
import type { Fields } from '../store/messages.ts';

export interface CardProps {
  cardId: string;
  runId: string | null;
  payload: Fields;
}

const internalWords =
  /\b(cli|sdk|app-?id|scaffold|validate|install|update|p?npm|node|bash|stdout|stderr|stack|trace|exception)\b|脚手架|命令|终端|日志|报错堆栈|文件路径|校验/i;

/** Throws for a list that cannot be shown, which turns the card into a failure notice. */
export function recordsOf(value: unknown, name: string): Fields[] {
  const list = value ?? [];
  if (!Array.isArray(list) || !list.every(isRecord)) throw new Error(`invalid ${name}`);
  return list;
}

/** The text in the user's terms, or nothing if it is about the tools behind the scenes. */
export function sanitizeUserText(value: unknown): string {
  const text = foldWhitespace(redactForDisplay(value));
  if (internalWords.test(text)) return '';
  return text
    .replace(/\bindex\.html\b/gi, t('cards.pageFile'))
    .replace(/\bmanifest\.json\b/gi, t('cards.manifestFile'))
    .replace(/\bicon\.svg\b/gi, t('cards.iconFile'));
}

export const sanitizeList = (value: unknown) => listOf(value).map(sanitizeUserText).filter(Boolean);
