// The tools that the manifest exports. Agents call them, also while the app is closed.
import { createTable, findNotes, loadNote, saveNote } from './notes.js';

const maxResults = 20;

const tools = {
  async search({ query = '' }) {
    const found = await findNotes(String(query));
    const notes = await Promise.all(found.slice(0, maxResults).map(({ id }) => loadNote(id)));
    return {
      total: found.length,
      notes: notes.filter(Boolean).map(({ id, body, editedAt }) => {
        return { id, text: body, editedAt: new Date(editedAt).toISOString() };
      }),
    };
  },

  async add({ text }) {
    if (typeof text !== 'string' || !text.trim()) throw new Error('The note needs a text.');
    const added = { id: crypto.randomUUID(), body: text, editedAt: Date.now() };
    await saveNote(added);
    return { id: added.id };
  },
};

/** Calls `onAdded` after an agent has added a note. */
export function answerTools(onAdded) {
  addEventListener('kivo:agent:invoke-tool', async ({ detail: { name, args, resolve } }) => {
    try {
      if (!Object.hasOwn(tools, name)) throw new Error(`There is no tool ${name}.`);
      await createTable();
      resolve({ ok: true, data: await tools[name](args ?? {}) });
      if (name === 'add') onAdded();
    } catch (error) {
      resolve({ ok: false, error: error.message });
    }
  });
}
