// Builds one app from the code samples of the agent's guides, and uses each sample in a real view.
import { globSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { expect, onTestFinished, test } from 'vitest';
import { listBridgeCalls } from '../../contracts/guides/bridge-calls.ts';
import { SHARED_LIBRARY_REGISTRY } from '../../contracts/shared-libs/registry.ts';
import { findAppPage } from '../app-views.ts';
import { answerMessageBox } from '../message-box.ts';
import { startModelServer } from '../model-server.ts';
import { openScriptedChat, say } from '../scripted-chat.ts';

const cwd = fileURLToPath(new URL('../../resources/agent/', import.meta.url));
const guides = globSync('**/*.md', { cwd })
  .sort()
  .map((file) => readFileSync(join(cwd, file), 'utf8'))
  .join('\n');
const samples = (language: string) =>
  Array.from(
    guides.matchAll(new RegExp(`\`\`\`${language}\\n(.*?)\`\`\``, 'gs')),
    ([, code]) => `${code}`,
  );

test('an app made of all samples passes the checks, and every sample does what its guide says', async () => {
  const [manifestText = '', handlers = '', tool] = samples('json');
  const manifest = JSON.parse(manifestText);
  manifest.capabilities.push('llm_complete');
  manifest.shared_libs = Object.keys(SHARED_LIBRARY_REGISTRY);
  const code = samples('js').join('\n');
  const functions = Array.from(code.matchAll(/^(?:async )?function (\w+)/gm), ([, name]) => name);
  // A new sample needs its use below.
  expect(functions).toEqual(['drawBars', 'ask', 'addTea', 'listTeas', 'suggestTea', 'removeTea']);
  const files = {
    'manifest.json': JSON.stringify(manifest),
    'journeys.json': '[{"goal": "start", "steps": [["key", "Tab"], ["sees", "Tea Timer"]]}]',
    'handlers.json': handlers.replace('[]', `[${tool}]`),
    'icons/icon.svg': samples('svg').join(''),
    'code/app.css': samples('css').join('\n'),
    'code/app.js': `${code}\nwindow.samples = { ${functions} };`,
    'index.html': samples('html').join(''),
  };
  const readGuides = ['APP_RULES', 'SANDBOX_CAPABILITIES', 'CALLS_PROGRAMS', 'DESIGN_GUIDE'].map(
    (name) => ({ name: 'read_docs', input: { name } }),
  );
  const writeFiles = Object.entries(files).map(([file, content]) => ({
    name: 'write_file',
    input: { path: `apps/${manifest.id}/${file}`, content },
  }));
  const ready = /<!--KIVO_APP_READY:\{[^\n]*?"create".*?-->/.exec(guides)?.[0];
  const model = await startModelServer({
    turns: [{ tools: readGuides }, { tools: writeFiles }, { text: ready }, { text: 'Sencha' }],
  });
  onTestFinished(() => model.close());
  const desktop = await openScriptedChat(model);
  onTestFinished(async () => void (await desktop.close()));

  await say(desktop.shell, 'Make a tea timer');
  let page = await findAppPage(desktop, manifest.id);
  const readType = async () => {
    // The page is replaced once the app has been tried.
    page = await findAppPage(desktop, manifest.id);
    return page.evaluate('typeof samples').catch(String);
  };
  await expect.poll(readType).toBe('object');
  const read = JSON.stringify(model.requests[1]?.body.messages);
  const calls = ['kivostrell.db.query(sql: string', 'kivostrell.processStream.spawn({'];
  for (const text of ['The rules for apps', ...calls, 'Design guide']) {
    expect(read).toContain(text);
  }

  expect(await page.evaluate("samples.addTea('Assam', 180)")).toBe(1);
  expect(await page.evaluate("kivostrell.db.query('SELECT grams FROM teas')")).toEqual({
    rows: [{ grams: null }],
  });
  expect(await page.evaluate("samples.suggestTea('calm')")).toBe('Sencha');
  await expect(page.evaluate('samples.ask(kivostrell.clipboard.read())')).rejects.toThrow(
    'clipboard capability required',
  );

  const chart = await page.evaluate(`{
    const parent = document.querySelector('main').appendChild(document.createElement('div'));
    const { data, height } = samples.drawBars(parent, 'Cups', ['Mon', 'Tue'], [2, 5]);
    ({ color: data.datasets[0].backgroundColor, height });
  }`);
  expect(chart).toEqual({ color: expect.stringMatching(/^#0f766e$/i), height: 256 });
  await expect
    .poll(() => page.evaluate("document.documentElement.style.getPropertyValue('--kivo-accent')"))
    .toBe(manifest.color);

  const globals = Object.values(SHARED_LIBRARY_REGISTRY).flatMap((library) => library.globals);
  const names = [...globals, ...listBridgeCalls().map(({ member }) => `kivostrell.${member}`)];
  const isMissing = (name: string) => page.evaluate(`window.${name} === undefined && '${name}'`);
  expect((await Promise.all(names.map(isMissing))).filter(Boolean)).toEqual([]);

  // Without a listener, Playwright dismisses the question itself.
  page.on('dialog', () => {});
  expect(await page.evaluate('samples.listTeas()')).toHaveLength(1);
  await page.evaluate('void samples.listTeas().then(([tea]) => samples.removeTea(tea))');
  await desktop.frame.getByText('Delete Assam?').waitFor();
  await answerMessageBox(desktop, 'OK');
  await expect.poll(() => page.evaluate('samples.listTeas()')).toEqual([]);
});
