import { existsSync, globSync, readFileSync } from 'node:fs';
import { mkdir, readFile, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { listBridgeCalls } from '../../contracts/guides/bridge-calls.ts';
import { parseAppReadyMarker, parseStepMarker } from '../../contracts/markers/agent-markers.ts';
import { parsePlatformReport } from '../../contracts/markers/platform-report.ts';
import { CREATE_RULES } from '../../contracts/review/create-rules.ts';
import { BLOCKED_CALL_NAMES } from '../../contracts/static-checks/blocked-calls.ts';
import { useTemporaryUserData } from '../../testing/user-data.ts';
import { syncAgentTexts, syncWorkspaceDesignDoc } from './agent-texts.ts';
import { findAppErrors } from './app-errors.ts';

const textsDir = new URL('../../resources/agent/', import.meta.url).pathname;
const texts = globSync('**/*.md', { cwd: textsDir }).map((file) => ({
  file,
  text: readFileSync(join(textsDir, file), 'utf8'),
}));
const rules = texts.find(({ file }) => file.includes('APP_RULES'))?.text ?? '';
const blocks = (text: string, language: string) =>
  [...text.matchAll(new RegExp(`\`\`\`${language}\\n(.*?)\`\`\``, 'gs'))].map(
    ([, code]) => code ?? '',
  );

test('the desktop understands every marker that the agent is taught', () => {
  for (const { file, text } of texts) {
    for (const [marker, name, json = ''] of text.matchAll(/<!--(KIVO_\w+):(\{.*?\})-->/g)) {
      const parse = name === 'KIVO_APP_READY' ? parseAppReadyMarker : parseStepMarker;
      const parsed = name === 'KIVO_PLATFORM_REPORT' ? parsePlatformReport(json) : parse(marker);
      expect(parsed, `${file}: ${marker}`).toBeDefined();
    }
  }
});

test('the guide names every call that the checks of apps refuse', () => {
  expect(BLOCKED_CALL_NAMES.filter((name) => !rules.includes(name))).toEqual([]);
});

test('an app written as the guide says is a valid package, and a mistake in it is reported', async () => {
  const folder = await useTemporaryUserData();
  const [manifest = '', handlers = '', tool] = blocks(rules, 'json');
  const files = {
    'manifest.json': manifest,
    'handlers.json': handlers.replace('[]', `[${tool}]`),
    'index.html': blocks(rules, 'html')[0] ?? '',
    'icons/icon.svg': blocks(rules, 'svg')[0] ?? '',
  };
  await mkdir(join(folder, 'icons'));
  for (const [path, text] of Object.entries(files)) await writeFile(join(folder, path), text);
  expect(findAppErrors(folder)).toEqual([]);
  await writeFile(join(folder, 'journeys.json'), '[{"goal": "tea", "steps": [["tap", "Add"]]}]');
  await writeFile(join(folder, 'manifest.json'), manifest.replace('"index.html"', '"start.html"'));
  expect(findAppErrors(folder)).toEqual([
    expect.stringContaining('start.html'),
    expect.stringMatching(/^journeys.json: .*\["tap","Add"\] has to begin with/),
  ]);
});

test('everything the texts refer to exists, and the create rules refer to nothing else', () => {
  for (const { file, text } of texts) {
    for (const [path] of text.matchAll(/(?:skills|patterns)\/[\w./-]+\.md/g)) {
      expect(existsSync(join(textsDir, path)), `${file} names ${path}`).toBe(true);
    }
  }
  // `ws.listen` returns a server object, so the bridge script builds it by hand.
  const members = [...listBridgeCalls().map(({ member }) => member), 'ws.listen'];
  for (const { file, text } of texts) {
    for (const [, member] of text.matchAll(/kivostrell\.(\w+\.\w+)/g)) {
      expect(members, file).toContain(member);
    }
  }
  const delivery = CREATE_RULES.find(({ id }) => id === 'CR2')?.must[0] ?? '';
  for (const [, path] of delivery.matchAll(/`(?:apps\/\{appId\}\/)?([\w./]+)`/g)) {
    expect(rules).toContain(`\`${path}\``);
  }
});

test('each start updates the workspace and skips files that are already current', async () => {
  const workspace = await useTemporaryUserData();
  const stable = join(workspace, 'bundles/stable/prompts');
  await mkdir(stable, { recursive: true });
  await writeFile(join(stable, 'DESIGN.md'), 'old');
  await writeFile(join(stable, 'DESIGN_GUIDE.md'), 'older');
  const sync = () => Promise.all([syncAgentTexts(workspace), syncWorkspaceDesignDoc(workspace)]);

  await sync();
  const design = await readFile(join(textsDir, 'DESIGN.md'), 'utf8');
  for (const folder of ['bundles/stable', 'bundles/experimental', 'memory/seeds']) {
    expect(await readFile(join(workspace, folder, 'prompts/DESIGN.md'), 'utf8')).toBe(design);
  }
  expect(existsSync(join(stable, 'DESIGN_GUIDE.md'))).toBe(false);
  const userGuide = join(workspace, 'bundles/stable/devedide-guides/USER_GUIDE.md');
  expect(await readFile(userGuide, 'utf8')).toContain('**Merge**');
  const skill = join(workspace, 'skills/kivostrell-build/SKILL.md');
  const before = await Promise.all([stat(skill), stat(join(stable, 'DESIGN.md'))]);
  await sync();
  const after = await Promise.all([stat(skill), stat(join(stable, 'DESIGN.md'))]);
  expect(after.map(({ ino }) => ino)).toEqual(before.map(({ ino }) => ino));
});
