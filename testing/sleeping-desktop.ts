import { onTestFinished } from 'vitest';
import { setDesktop } from '../main/core/desktop.ts';

/** A desktop that has just slept, which the bot learns of from the returned function, as from a timer. */
export function awakeFromSleep(bot: { suspend(): void; resume(): unknown }): () => void {
  let hasSlept = true;
  const check = () => {
    if (!hasSlept) return;
    hasSlept = false;
    bot.suspend();
    void bot.resume();
  };
  setDesktop({ power: { check } } as never);
  onTestFinished(() => setDesktop(undefined));
  return check;
}
