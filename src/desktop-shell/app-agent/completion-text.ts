// The text with which an app's agent answers a task.
import { parseJson } from '../../../contracts/markers/grammar.ts';
import { isRecord, isText } from '../../../contracts/records.ts';
import { t } from '../../store/translate.ts';

interface Expense {
  date: string;
  category: string;
  amount: number;
  note?: unknown;
}

const isExpense = (row: unknown): row is Expense =>
  isRecord(row) && isText(row.date) && isText(row.category) && typeof row.amount === 'number';

/** The raw result of an expense query becomes a summary. Any other text stays as it is. */
export function formatA2ACompletionText(text: string): string {
  const result = parseJson(/^\S+ query completed:\n(.+)$/s.exec(text)?.[1] ?? '');
  const rows = isRecord(result) && result.ok === true ? result.data : undefined;
  if (!Array.isArray(rows) || !rows.every(isExpense)) return text;
  if (rows.length === 0) return t('appAgent.noExpenses');
  // Rounded, because 0.1 + 0.2 is not 0.3 in floating point.
  const total = Number(rows.reduce((sum, { amount }) => sum + amount, 0).toFixed(6));
  const lines = rows.map(({ date, category, amount, note }) =>
    ['-', date, category, amount, isText(note) ? note : ''].join(' ').trimEnd(),
  );
  return [t('appAgent.expenses', { count: rows.length, total }), ...lines].join('\n');
}
