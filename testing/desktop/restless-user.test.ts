// A user who does everything at the wrong moment, in the real desktop. Whatever happens, each request
// ends in a result, an answer or a notice. KIVOSTRELL_TEST_SEED repeats the steps of a failed run.
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import { isRecord, listOf, textOf } from '../../contracts/records.ts';
import { counterPage } from '../authoring-script.ts';
import { type OpenDesktop, openDesktop } from '../desktop-driver.ts';
import { dataOf, runKivoapp } from '../kivoapp.ts';
import { type ModelServer, type ModelTurn, startModelServer } from '../model-server.ts';
import { routeTo } from '../scripted-chat.ts';
import { submitText, typeInto } from '../typing.ts';

const seed = Number(process.env.KIVOSTRELL_TEST_SEED) || Date.now() % 1_000_000;
const apiKey = 'sk-scripted-restless';
const appIds = ['app.local.first', 'app.local.second'];

let model: ModelServer;
let desktop: OpenDesktop;
let shell: Page;
/** This many of the next requests to the agent's model are refused. */
let refusals = 0;
let requestCount = 0;
const steps: string[] = [];

/** The same numbers for the same seed. */
let state = seed;
function random(): number {
  state = (state + 0x6d2b79f5) | 0;
  const mixed = Math.imul(state ^ (state >>> 15), 1 | state);
  const final = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
  return ((final ^ (final >>> 14)) >>> 0) / 2 ** 32;
}
const pick = <T>(list: readonly T[]): T => list[Math.floor(random() * list.length)] as T;

const tags = /\b[TQ]\d+/g;
const isEdit = (tag: string) => tag.startsWith('T');
const resultOf = (tag: string) => (isEdit(tag) ? `Done ${tag}.` : `About ${tag}: yes.`);

/** Does what the request or a later remark names, as in "T3" and "Q4", and then reports it. */
function work(messages: { role: string; content: unknown }[]): ModelTurn {
  const blocksOf = (role: string) =>
    messages
      .filter((message) => message.role === role)
      .flatMap(({ content }) => (Array.isArray(content) ? content : [{ text: content }]));
  // A remark that comes early stands in the same message as the request.
  const texts = blocksOf('user').map(({ text }) => textOf(text));
  const start = texts.findIndex((text) => text.includes('<request>'));
  const [, request = ''] = /<request>\n(.*?)\n\n/s.exec(texts[start] ?? '') ?? [];
  const asked = [request, ...texts.slice(start + 1)].flatMap((text) => text.match(tags) ?? []);
  const said = blocksOf('assistant')
    .map(({ text }) => textOf(text))
    .join('\n');
  const open = asked.filter((tag) => !said.includes(resultOf(tag)));
  if (open.length === 0) return { text: 'There is nothing left to do.' };
  const hasWritten = blocksOf('user').some(({ type }) => type === 'tool_result');
  if (hasWritten || !open.some(isEdit)) return { text: open.map(resultOf).join(' ') };
  const content = counterPage().replace('<h1>Counter', `<h1>${open.join(' ')}`);
  return { tools: [{ name: 'Write', input: { file_path: 'index.html', content } }] };
}

beforeAll(async () => {
  console.log(`KIVOSTRELL_TEST_SEED=${seed}`);
  model = await startModelServer({
    apiKey,
    slices: 'events',
    async turns({ body }) {
      await sleep(Math.random() * 1500);
      if (!body.tools?.length) {
        const text = JSON.stringify(body);
        if (text.includes('confidence'))
          return { text: '{"intent":"chat_only","confidence":0.99}' };
        return { text: resultOf(/latest message: (Q\d+)/.exec(text)?.[1] ?? 'Q') };
      }
      if (refusals > 0) {
        refusals--;
        return { status: 401, error: 'invalid api key' };
      }
      return work(body.messages);
    },
  });
  desktop = await openDesktop({ env: routeTo(model, apiKey) });
  shell = desktop.shell;
  for (const appId of appIds) {
    const dir = join(desktop.home, appId);
    dataOf(
      await runKivoapp(desktop.home, [
        ...['create', 'prepare', '--app-id', appId, '--dir', dir, '--json'],
      ]),
    );
    writeFileSync(join(dir, 'index.html'), counterPage());
    dataOf(await runKivoapp(desktop.home, ['deliver', '--dir', dir, '--json']));
    await rowOf(appId).waitFor();
  }
});
afterEach(async ({ task }) => {
  if (task.result?.state !== 'fail') return;
  console.log(`seed ${seed}: ${steps.join(', ')}`);
  const folder = process.env.KIVOSTRELL_SCREENSHOTS;
  if (folder) await desktop.screenshot(join(folder, `restless-${task.id}.png`));
});
afterAll(async () => {
  await desktop?.close();
  await model?.close();
});

const rowOf = (appId: string) => shell.locator(`[data-app="${appId}"]`);
const button = (name: string) => shell.getByRole('button', { name, exact: true });
const chatFrame = () => shell.locator('iframe[title="App builder chat"]:visible');
const composer = () => chatFrame().contentFrame().locator('#msg');

const description = () => shell.getByRole('textbox', { name: 'Describe your app' });

/** For a new app, its creation screen. */
async function openEditor(appId: string): Promise<void> {
  await rowOf(appId).click();
  // With an unread mark, the name is longer.
  const closed = shell.getByRole('button', { name: /^(Edit App|Show editor)/ });
  const opened = chatFrame().or(description());
  await closed.or(opened).first().waitFor();
  if (await closed.isVisible()) await closed.click();
  await opened.first().waitFor();
}

async function send(text: string): Promise<void> {
  if (!(await chatFrame().isVisible())) await openEditor(pick(appIds));
  if (await description().isVisible()) {
    await submitText(description(), text);
    return;
  }
  await submitText(composer(), text);
}

const actions = {
  edit: () => send(`把标题改成 T${++requestCount}`),
  ask: () => send(`Q${++requestCount} 好看吗`),
  continue: () => send('继续'),
  look: () => rowOf(pick(appIds)).click(),
  openEditor: () => openEditor(pick(appIds)),
  async create() {
    // While another app is being created, the button says so.
    if (!(await button('Create App').isVisible())) return;
    await button('Create App').click();
    await description().waitFor();
    appIds.push((await shell.locator('[data-app][aria-current]').getAttribute('data-app')) ?? '');
    await typeInto(description(), `做一个 T${++requestCount} 应用`);
    // Otherwise it stands there until the next message.
    if (random() < 0.7) await submitText(description(), `做一个 T${requestCount} 应用`);
  },
  async confirm() {
    if (!(await chatFrame().isVisible())) return;
    const confirm = chatFrame()
      .contentFrame()
      .getByRole('button', { name: /Create it/ });
    if (await confirm.isVisible()) await confirm.click({ timeout: 2000 }).catch(() => {});
  },
  async closeApp() {
    if (await button('Close app').isVisible()) await button('Close app').click();
  },
  async stop() {
    if (!(await chatFrame().isVisible())) return;
    const stop = chatFrame().contentFrame().getByRole('button', { name: 'Stop', exact: true });
    // The run may end just before the click.
    if (await stop.isVisible()) await stop.click({ timeout: 2000 }).catch(() => {});
  },
  async refuseKey() {
    refusals = 1;
  },
  async restart() {
    await Promise.all([shell.waitForEvent('load'), shell.evaluate(() => location.reload())]);
    await rowOf(appIds[0] as string).waitFor();
  },
};
type Action = keyof typeof actions;
const likely: Action[] = ['edit', 'edit', 'edit', 'ask', 'ask', 'look', 'openEditor', 'openEditor'];
const rare: Action[] = [
  'continue',
  'closeApp',
  'stop',
  'refuseKey',
  'restart',
  'create',
  'confirm',
];
const choices = [...likely, ...rare];

test.each([1, 2, 3, 4])('part %i: anything at any time', async () => {
  for (let step = 0; step < 8; step++) {
    const action = pick(choices);
    steps.push(`${action} ${requestCount + 1}`);
    await actions[action]();
    if (random() < 0.5) await sleep(random() * 3000);
  }
});

interface Transcript {
  items: Record<string, unknown>[];
  isRunning: boolean;
}

const readTranscript = async (appId: string): Promise<Transcript> => {
  const [stored, run] = await shell.evaluate(
    (id) =>
      ['transcript', 'active_run'].map((name) => localStorage[`kivostrell_sdk_${name}:${id}`]),
    appId,
  );
  return { items: listOf(JSON.parse(stored ?? '[]')).filter(isRecord), isRunning: Boolean(run) };
};

test('in the end, each request has exactly one outcome', async () => {
  refusals = 0;
  for (const appId of appIds) {
    await openEditor(appId);
    await untilIdle(appId);
    checkOutcomes(appId, (await readTranscript(appId)).items);
    if (!(await chatFrame().isVisible())) continue;
    const text = await chatFrame().contentFrame().locator('body').innerText();
    expect(text).not.toMatch(/Your new message is next|Queued\. It will be|Reconnecting/);
  }
});

/** Each run may take its time, but something has to happen. */
async function untilIdle(appId: string): Promise<void> {
  for (;;) {
    const now = await readTranscript(appId);
    if (!now.isRunning && !now.items.some((item) => 'pendingPrompt' in item)) return;
    const before = JSON.stringify(now);
    await vi.waitUntil(async () => JSON.stringify(await readTranscript(appId)) !== before);
  }
}

function checkOutcomes(appId: string, items: Transcript['items']): void {
  const textOfItem = (item: Record<string, unknown>) =>
    textOf(isRecord(item.payload) ? item.payload.text : (item.text ?? item.title));
  for (const [index, item] of items.entries()) {
    const [tag] = (item.type === 'user_message' && /\b[TQ]\d+/.exec(textOf(item.text))) || [];
    if (!tag) continue;
    const later = items.slice(index + 1);
    const results = later.filter(
      (one) => one.type !== 'user_message' && textOfItem(one).includes(resultOf(tag)),
    );
    const hasNotice = later.some(({ type }) => type === 'system');
    const story = `${tag} of ${appId}, seed ${seed}:\n${items.map(textOfItem).join('\n')}\n`;
    // Going on with a creation gives the agent the whole request again.
    const isCreation = textOf(item.text).startsWith('做一个');
    expect(isCreation || results.length <= 1, story).toBe(true);
    expect(results.length > 0 || hasNotice, story).toBe(true);
  }
}
