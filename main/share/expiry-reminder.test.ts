import { expect, onTestFinished, test, vi } from 'vitest';
import type { ShareRegistration } from '../../contracts/ipc/share.ts';
import { ExpiryReminder } from './expiry-reminder.ts';

const HOUR_MS = 3_600_000;

test('each expiry is announced once, an hour ahead', () => {
  vi.useFakeTimers({ now: 0 });
  onTestFinished(() => void vi.useRealTimers());
  const shareOf = (shortcode: string, hours: number) =>
    ({ shortcode, expiresAt: hours * HOUR_MS }) as ShareRegistration;
  let shares = [shareOf('renewed', 0.5), shareOf('stopped', 5), shareOf('month', 720)];
  const reminders: [string, number][] = [];
  const reminder = new ExpiryReminder(
    () => shares,
    ({ shortcode }) => reminders.push([shortcode, Date.now() / HOUR_MS]),
  );
  reminder.refresh();
  reminder.refresh();
  shares = [shareOf('renewed', 24), shareOf('month', 720)];
  vi.advanceTimersByTime(720 * HOUR_MS);
  expect(reminders).toEqual([
    ['renewed', 0],
    ['renewed', 23],
    ['month', 719],
  ]);
});
