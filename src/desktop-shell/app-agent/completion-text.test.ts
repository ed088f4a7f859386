import { expect, test } from 'vitest';
import { formatA2ACompletionText } from './completion-text.ts';

const resultOf = (data: object[]) =>
  `app.local.ledger query completed:\n${JSON.stringify({ ok: true, data })}`;

test('an expense query is summed up, and other results are left alone', () => {
  const lunch = { date: '2025-03-01', category: 'Food', amount: 0.1, note: 'lunch' };
  const bus = { date: '2025-03-02', category: 'Travel', amount: 0.2 };
  expect(formatA2ACompletionText(resultOf([lunch, bus]))).toMatch(
    / 2\D+ 0\.3\n- 2025-03-01 Food 0\.1 lunch\n- 2025-03-02 Travel 0\.2$/,
  );
  for (const text of [resultOf([{ title: 'Dune' }]), 'app query completed:\n{', 'Done.']) {
    expect(formatA2ACompletionText(text)).toBe(text);
  }
});
