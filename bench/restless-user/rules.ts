import { setTimeout as sleep } from 'node:timers/promises';
import { isDeepStrictEqual as same } from 'node:util';
import { FIELDS } from './sample-page.ts';
import { eventually, type RestlessUser } from './user.ts';

/** Returns what is wrong. */
type Rule = (user: RestlessUser) => Promise<string | undefined>;

export const keepsEntries: Rule = async (user) => {
  const id = await user.shownAppId();
  const app = id && user.apps.get(id);
  if (!app) return;
  const read = async () => {
    // The user may have just closed it.
    if ((await user.shownAppId()) !== id) return undefined;
    const frame = user.desktop.appFrame(id);
    const memo = await frame?.locator(FIELDS.memo).inputValue({ timeout: 1000 });
    return { ...(await frame?.evaluate<Stores>('readAll()')), memo };
  };
  const wanted = { database: app.saved, storage: app.saved, memo: app.memo };
  const seen = await eventually(read, (value) => !value || same(value, wanted));
  if (!seen || same(seen, wanted)) return;
  // Go on from there, so that one fault is reported once.
  app.saved = seen.database ?? app.saved;
  app.memo = seen.memo ?? app.memo;
  const fields = JSON.stringify(await user.readFields());
  return `${id}: ${JSON.stringify(seen)} instead of ${JSON.stringify(wanted)}; all fields: ${fields}`;
};

/** They hold after each step. */
export const rules: Record<string, Rule> = {
  async 'the sidebar lists each app once, by its name'({ desktop, apps }) {
    const wanted = [...apps.values()].map(({ name }) => name).sort();
    const read = async () => {
      // Without the Browser, and what the app builder makes.
      const rows = desktop.shell.locator(
        '[data-app]:not([data-app*=".app-"], [data-app*=browser])',
      );
      // An app without an icon has its first letter there.
      const nameIn = (text: string) => text.split('\n').find((line) => line.trim().length > 1);
      return (await rows.allInnerTexts()).map(nameIn).sort();
    };
    const seen = await eventually(read, (names) => same(names, wanted));
    return same(seen, wanted) ? undefined : `${seen} instead of ${wanted}`;
  },

  'an app keeps what was saved, once and in order, and what was typed': keepsEntries,

  async 'the chat keeps its draft'(user) {
    if (!(await user.composer().isVisible())) return;
    const wanted = user.conversation.draft;
    const seen = await eventually(
      // After a failure, a question takes its place.
      async () => ((await user.composer().isVisible()) ? user.composer().inputValue() : wanted),
      (text) => text === wanted,
    );
    user.conversation.draft = seen;
    return seen === wanted ? undefined : `"${seen}" instead of "${wanted}"`;
  },

  async 'a page in the Browser keeps what was typed'(user) {
    const page = user.findForm();
    if (!page) return;
    const wanted = user.form;
    const read = () => page.locator('#message').inputValue({ timeout: 1000 });
    user.form = await eventually(read, (text) => text === wanted);
    return user.form === wanted ? undefined : `"${user.form}" instead of "${wanted}"`;
  },

  async 'keys arrive in the one field that shows a cursor'(user) {
    let fields = await user.readFocused();
    // On its way from one page to another, it shows in both or in none for a moment.
    await eventually(async () => {
      await sleep(300);
      const before = fields;
      fields = await user.readFocused();
      return fields.length < 2 && same(fields, before);
    }, Boolean);
    const [field] = fields;
    if (fields.length > 1) return `${fields.map(({ place }) => place).join(' and ')} show one`;
    if (!field) return;
    const wanted = `${field.value}k`;
    await user.desktop.press('End', 'k');
    // While the builder's chat loads, its own field takes over from another.
    const read = async () => (await user.readFocused())[0];
    const seen = await eventually(read, (now) => now?.value === wanted);
    if (seen?.value !== wanted)
      return `"${seen?.value}" in ${seen?.place} instead of "${wanted}" in ${field.place}`;
    await user.desktop.press('BackSpace');
  },
};

interface Stores {
  database: string[];
  storage: string[];
}

/** They hold as soon as nobody works any more. */
export const finalRules: Record<string, Rule> = {
  async 'each message stands in the chat once and in order, and is answered'(user) {
    await user.enterChat();
    await eventually(
      () => user.button('Stop').isVisible(),
      (isRunning) => !isRunning,
    );
    const wanted = user.conversation.sent;
    const listAsked = (rows: string[]) =>
      rows.flatMap((row) => (row.startsWith('user') ? (/m\d+ [a-z]+/.exec(row) ?? []) : []));
    const rows = await eventually(
      () => readChat(user),
      (seen) => same(listAsked(seen), wanted),
    );
    const asked = listAsked(rows);
    user.conversation.sent = asked;
    const story = rows.join('\n');
    if (!same(asked, wanted)) return `${asked} instead of ${wanted}:\n${story}`;
    // A message that came early is answered after the one before it.
    const isAnswered = rows.at(-1)?.startsWith('user') === false;
    const isPending = await user.button('Stop').isVisible();
    return asked.length === 0 || isAnswered || isPending ? undefined : `no answer:\n${story}`;
  },

  async 'each request to the app builder has exactly one outcome'(user) {
    for (const { appId, text } of user.requests.splice(0)) {
      const items = await readTranscript(user, appId);
      const lines = items.map((item) => JSON.stringify(item).slice(0, 300));
      const isMessage = (line = '') => line.includes('user_message');
      const at = lines.findLastIndex((line) => isMessage(line) && line.includes(text));
      const result = `did ${/w\d+/.exec(text)?.[0]}`;
      const later = lines.slice(at + 1).filter((line) => !isMessage(line));
      const count = later.filter((line) => line.includes(result)).length;
      const hasNotice = items.slice(at + 1).some(({ type }) => /system|card/.test(type));
      if (at < 0 || count > 1 || (count === 0 && !hasNotice && text !== 'continue')) {
        const outcome = at < 0 ? 'no trace' : `${count} outcomes`;
        return `${outcome} of "${text}" in ${appId}:\n${lines.join('\n')}`;
      }
    }
  },
};

/** The chat only renders the rows in view. */
async function readChat({ desktop }: RestlessUser): Promise<string[]> {
  return desktop.shell.evaluate(async () => {
    const log = document.querySelector('[role=log]');
    if (!log) return [];
    const rows = new Map<string | undefined, string>();
    for (let top = 0; top < log.scrollHeight; top += log.clientHeight / 2) {
      log.scrollTop = top;
      await new Promise((next) => setTimeout(next, 60));
      for (const row of log.querySelectorAll<HTMLElement>('[data-row-key]')) {
        const role = row.querySelector<HTMLElement>('[data-role]')?.dataset.role;
        rows.set(row.dataset.rowKey, `${role}: ${row.textContent}`);
      }
    }
    return [...rows.values()];
  });
}

/** What the app builder's chat holds, once nobody works on the app. */
async function readTranscript(user: RestlessUser, appId: string) {
  const { desktop, editor, row } = user;
  const read = () =>
    desktop.shell.evaluate((id) => {
      const items = localStorage[`kivostrell_sdk_transcript:${id}`] ?? '';
      const prompts = ['active-create-session', 'waiting-prompts'].flatMap((name) =>
        JSON.parse(localStorage[`kivo-sdk-${name}-v1`] ?? '[]'),
      );
      const isWaiting = prompts.some(
        (one) => one.appId === id && ['pending', 'followup'].includes(one.status),
      );
      const isRunning = Boolean(localStorage[`kivostrell_sdk_active_run:${id}`]);
      return { items, isBusy: isWaiting || isRunning || items.includes('"pendingPrompt"') };
    }, appId);
  // After a restart, the chat goes on once the user opens it.
  if ((await read()).isBusy) {
    await desktop.click(row(appId));
    if (!(await user.enterEditor())) {
      // This layout has no editor.
      await desktop.click(user.button('Settings'));
      await desktop.click(user.button('Default'));
      await desktop.click(row(appId));
    }
    // The chat of the app before may still be there.
    const chat = editor().and(desktop.shell.locator(`[data-chat-of="${appId}"]`));
    await eventually(
      async () => (await user.enterEditor()) && chat.isVisible(),
      (isOpen) => isOpen === true,
    );
  }
  const { items } = await eventually(read, (seen) => seen.items && !seen.isBusy, 120_000);
  return JSON.parse(items || '[]') as { type: string }[];
}
