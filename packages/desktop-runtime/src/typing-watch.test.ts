import { setImmediate as nextTurn } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { TypingWatch } from './typing-watch.ts';

test('dialogs wait while the user types, but not for one who has clicked or pressed a command', async () => {
  const typing = new TypingWatch();
  const isPaused = () => Promise.race([typing.pause().then(() => true), nextTurn(false)]);
  const press = (key: string, control = false) =>
    typing.noteKey({
      type: 'keyDown',
      key,
      control,
      code: '',
      meta: false,
      alt: false,
      shift: false,
    });
  expect(await isPaused()).toBe(true);
  for (const act of [() => press('Enter'), () => press('s', true), () => typing.noteClick()]) {
    for (const key of ['a', ' ', 'Backspace', 'Process']) {
      press(key);
      expect(await isPaused(), key).toBe(false);
    }
    act();
    expect(await isPaused(), `${act}`).toBe(true);
  }
  press('a');
  await typing.pause();
  expect(performance.now() - typing.lastAt).toBeGreaterThan(900);
});
