// Changes the title of apps that hold data, and compares that data before and after.
import { createHash } from 'node:crypto';
import { globSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import type { Page } from 'playwright-core';
import { readRunEvents } from '../../contracts/authoring/run-events.ts';
import { bearerHeader, type ServerAccess } from '../../contracts/authoring/server-routes.ts';
import { openApp, writeApp } from '../../testing/app-views.ts';
import { editPage, runRequest } from '../../testing/authoring-script.ts';
import type { OpenDesktop } from '../../testing/desktop-driver.ts';
import { startModelServer } from '../../testing/model-server.ts';
import { type QuietWish, quietWishes } from './quiet-wishes.ts';
import { filesOf } from './wishes.ts';

export interface EditOutcome {
  name: string;
  /** Undefined if the user's data is as it was. */
  changedData: string | undefined;
  /** What the desktop sent back although the app was sound. */
  falseAlarm: string | undefined;
}

export const editableWishes = quietWishes.filter(({ seed }) => seed);

/** All that the page can reach, as values. */
const readStores = `(async () => {
  const database = {};
  const { rows = [] } = await kivostrell.db.query("SELECT name FROM sqlite_master WHERE type = 'table'").catch(() => ({})) ?? {};
  for (const { name } of rows) database[name] = (await kivostrell.db.query('SELECT * FROM "' + name + '"')).rows;
  const values = {};
  const listed = await kivostrell.storage.list('').catch(() => ({})) ?? {};
  for (const key of listed.keys ?? []) values[key] = (await kivostrell.storage.get(key)).value;
  const indexed = {};
  for (const { name } of await indexedDB.databases()) {
    const opening = indexedDB.open(name);
    await new Promise((resolve) => (opening.onsuccess = resolve));
    for (const store of opening.result.objectStoreNames) {
      const request = opening.result.transaction(store).objectStore(store).getAll();
      await new Promise((resolve) => (request.onsuccess = resolve));
      indexed[name + '/' + store] = request.result;
    }
    opening.result.close();
  }
  return { database, values, indexed, local: { ...localStorage } };
})()`;

async function readData({ userData }: OpenDesktop, page: Page, appId: string) {
  const folder = join(userData, 'app-data', appId.replaceAll('.', '_'));
  const files = globSync('files/**/*', { cwd: folder })
    .filter((path) => statSync(join(folder, path)).isFile())
    .map((path) => [
      path,
      createHash('sha256')
        .update(readFileSync(join(folder, path)))
        .digest('hex'),
    ]);
  return { ...((await page.evaluate(readStores)) as object), files };
}

export async function runEdit(desktop: OpenDesktop, wish: QuietWish): Promise<EditOutcome> {
  const appId = `app.local.edit-${wish.key}`;
  const { 'manifest.json': manifest, ...files } = filesOf(wish, appId, '');
  writeApp(desktop, appId, files, JSON.parse(manifest));
  const page = await openApp(desktop, appId);
  await page.getByRole('heading').first().waitFor();
  await page.waitForLoadState();
  await page.evaluate(wish.seed ?? '');
  const before = await readData(desktop, page, appId);
  const turns = editPage(`<h1>${wish.name}</h1>`, `<h1>My ${wish.name}</h1>`);
  const reports: string[] = [];
  const model = await startModelServer({
    slices: 'events',
    turns: ({ body }, index) => {
      if (index >= turns.length)
        reports.push(JSON.stringify(body.messages.at(-1).content).split('<request>').at(-1) ?? '');
      return turns[index] ?? { text: 'All done.' };
    },
  });
  try {
    const server = (await desktop.call('ensureSdkIframeServer')) as ServerAccess;
    const request = runRequest(model, { appId, prompt: `Change the title to "My ${wish.name}"` });
    const response = await fetch(`${server.url}/api/orchestrator-create`, {
      method: 'POST',
      headers: bearerHeader(server.token),
      body: JSON.stringify(request),
    });
    for await (const { event, data } of readRunEvents(response)) {
      if (event === 'cli_done' && data.outcome !== 'delivered') reports.push(data.resultText);
    }
    const after = await readData(desktop, await openApp(desktop, appId), appId);
    const changedData = isDeepStrictEqual(before, after)
      ? undefined
      : `${JSON.stringify(before)} became ${JSON.stringify(after)}`;
    return { name: `edit/${wish.key}`, changedData, falseAlarm: reports[0] };
  } finally {
    await model.close();
  }
}
