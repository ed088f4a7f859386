// Runs in the page of an app on a journey: finds notes such as "Taxi is deleted. Undo". What is left
// only there counts as gone.
import type { Reader } from './reader.ts';

export type UndoNotes = ReturnType<typeof createUndoNotes>;

export function createUndoNotes({ findAll, parentOf, isShown, read }: Reader) {
  const buttons = 'button, a, [role=button], input[type=button]';
  const fields = 'input:not([type=button]), select, textarea';
  const isWord = (text: string) => /\p{L}/u.test(text);
  const textOf = (element: Element) => read(element, false);
  const listButtons = (root: Element) => findAll(buttons, root).filter(isShown);

  /** What the page showed before the last action. Undefined after a reload, as all of it is new then. */
  let before: { text: string; buttons: string[] } | undefined;

  /** The smallest part of the page that says more than its buttons do. */
  const findNote = (button: Element): Element | undefined => {
    for (let part = parentOf(button); part; part = parentOf(part)) {
      let rest = textOf(part);
      for (const one of listButtons(part)) rest = rest.replace(textOf(one), '');
      if (isWord(rest)) return part;
    }
    return undefined;
  };

  return {
    beginAction(): void {
      before = {
        text: textOf(document.body),
        buttons: listButtons(document.body).map(textOf).filter(isWord),
      };
    },

    /** They have come with the last action, as have their buttons: those of a list were there before. */
    list(): Element[] {
      if (!before) return [];
      const { text, buttons: known } = before;
      const isNew = (button: Element) => !known.includes(textOf(button));
      const notes = listButtons(document.body)
        .filter((button) => isWord(textOf(button)))
        .map(findNote);
      return notes.filter((note): note is Element => {
        if (!note || findAll(fields, note).length > 0 || text.includes(textOf(note))) return false;
        // One that is used again has kept its button.
        const isAnnounced = note.closest('[role=status], [role=alert], output') !== null;
        return isAnnounced || listButtons(note).every(isNew);
      });
    },
  };
}
