import { expect, test } from 'vitest';
import type { Page } from './interface.ts';
import { TypingWatch } from './typing-watch.ts';

test('a dialog answers the user only right after a click or shortcut in the page that shows it', () => {
  const [app, shell] = [{}, {}] as Page[];
  const press = (typing: TypingWatch, page: Page, key: string, modifiers = {}) =>
    typing.noteKey(page, {
      type: 'keyDown',
      key,
      code: '',
      ...{ control: false, alt: false, shift: false, meta: false },
      ...modifiers,
    });
  const cases: [string, (typing: TypingWatch) => void, boolean][] = [
    ['a click', (typing) => typing.noteAct(app), true],
    ['a shortcut', (typing) => press(typing, app, 'o', { control: true }), true],
    ['nothing', () => {}, false],
    ['a click in another page', (typing) => typing.noteAct(shell), false],
    ['Enter, which can end a message', (typing) => press(typing, app, 'Enter'), false],
    ['pasting', (typing) => press(typing, app, 'v', { control: true }), false],
    [
      '“@” on some keyboards',
      (typing) => press(typing, app, '@', { control: true, alt: true }),
      false,
    ],
    [
      'typing after the click',
      (typing) => {
        typing.noteAct(app);
        press(typing, shell, 'a');
      },
      false,
    ],
    [
      'a click that has its answer',
      (typing) => {
        typing.noteAct(app);
        typing.takeAct(app);
      },
      false,
    ],
  ];
  for (const [act, happen, isAnswer] of cases) {
    const typing = new TypingWatch();
    happen(typing);
    expect(typing.takeAct(app), act).toBe(isAnswer);
  }
});
