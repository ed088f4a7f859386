import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { Scheduler } from '@kivostrell/kivoagent/jobs/scheduler';
import {
  type MemoryKind,
  MemoryStore,
  memoryKinds,
} from '@kivostrell/kivoagent/memory/memory-store';
import { beforeEach, expect, onTestFinished, test } from 'vitest';
import { writeApp } from '../../testing/app-views.ts';
import { useTemporaryUserData } from '../../testing/user-data.ts';
import { getKivoAgentMemoryDir, getMemoryDbPath } from '../engine-bridge/engine-folders.ts';
import { takeConsoleSnapshot } from './console/live-snapshot.ts';
import { handleMemoryList, handleMemoryRead } from './memory/files.ts';
import { handleMemoryQuerySql } from './memory/query.ts';
import { handleMemorySearch } from './memory/search.ts';

let userData: string;
beforeEach(async () => {
  userData = await useTemporaryUserData();
});

function write(name: string, content = ''): string {
  const path = join(userData, 'kivoagent', name);
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, content);
  return path;
}

function openMemory(): MemoryStore {
  const memory = new MemoryStore(getMemoryDbPath());
  onTestFinished(() => memory.close());
  return memory;
}

const refusal = (text: string) => ({ ok: false, error: expect.stringContaining(text) });

test("files are read only inside the engine's folder, and never conversations", async () => {
  write('notes/full.txt', 'x'.repeat(2 ** 20));
  write('notes/over.txt', 'x'.repeat(2 ** 20 + 1));
  symlinkSync(write('../token.json'), join(userData, 'kivoagent/out'));
  symlinkSync(write('sessions/other/chat.jsonl'), join(userData, 'kivoagent/chat'));
  const cases: [unknown, string][] = [
    [7, 'must be a string'],
    ['a\0', 'NUL'],
    ['../token.json', 'escapes'],
    ['out', 'via symlink'],
    ['chat', 'conversations'],
    ['app-agents/other/panel.json', 'conversations'],
    ['uploads/contract.txt', 'conversations'],
    ['main-chat/uploads/contract.txt', 'conversations'],
    ['missing/a', 'does not exist'],
    ['notes', 'not a regular file'],
    ['notes/over.txt', 'file too large (1048577 bytes, max 1048576)'],
  ];
  for (const [path, error] of cases) expect(await handleMemoryRead(path)).toEqual(refusal(error));
  expect(await handleMemoryRead('./notes/full.txt')).toMatchObject({
    bytes: 2 ** 20,
    path: 'notes/full.txt',
  });

  for (let n = 0; n < 201; n++) write(`many/${n}`);
  expect(await handleMemoryList('many')).toMatchObject({
    entries: { length: 200 },
    truncated: true,
  });
  expect(await handleMemoryList('')).toMatchObject({
    entries: expect.arrayContaining([
      { name: 'notes', path: 'notes', type: 'dir', mtime: expect.any(String) },
    ]),
  });
});

test('a query takes only listed names and stays within its budget', async () => {
  expect(await handleMemoryQuerySql('l2_facts', {})).toMatchObject({ code: 'NOT_FOUND' });
  const memory = openMemory();
  for (const appId of ['main-chat', 'chat', '', 'other']) {
    memory.save({ kind: 'fact', text: appId, appId });
    memory.save({ kind: 'decision', text: 'x'.repeat(90_000), appId });
  }
  const cases: [table: string, opts: object, reply: object][] = [
    ['l2_facts', { where: { app_id: 'main-chat', status: 'active' } }, { rows: { length: 3 } }],
    ['l2_facts', { where: { app_id: "' OR 1 --" } }, { rows: [] }],
    ['l2_facts', { limit: 0, orderBy: 'observed_at' }, { rows: { length: 1 } }],
    ['l3_decisions', {}, { rows: { length: 2 }, truncated: true }],
    ['sqlite_master', {}, { code: 'INVALID_ARGS' }],
    ['l2_facts', { orderBy: '1; DROP TABLE l2_facts' }, refusal('simple SQL identifier')],
    ['l2_facts', { orderBy: 'summary' }, refusal('not allowed for table "l2_facts"')],
    ['memory_agent_schema_version', { where: { status: 'a' } }, { code: 'DB_ERROR' }],
  ];
  for (const [table, opts, reply] of cases) {
    expect(await handleMemoryQuerySql(table, opts), JSON.stringify(opts)).toMatchObject(reply);
  }
});

test('a query waits for a locked database', async () => {
  write('.kivoagent/memory-agent/memory-agent.db');
  using writer = new DatabaseSync(getMemoryDbPath());
  writer.exec('CREATE TABLE corrections (id); BEGIN EXCLUSIVE');
  const reply = handleMemoryQuerySql('corrections', {});
  writer.exec('COMMIT');
  expect(await reply).toMatchObject({ ok: true, rows: [] });
});

test('a search drops invalid options and returns at most 50 entries', async () => {
  const memory = openMemory();
  for (let n = 0; n < 60; n++) memory.save({ kind: 'fact', text: `tea ${n}`, appId: 'a' });
  const engine = {
    searchMemory: async (...args: Parameters<MemoryStore['search']>) => memory.search(...args),
  };
  expect([
    await handleMemorySearch('tea', { limit: 100, actorWhitelist: ['admin'], appIds: [] }, engine),
    await handleMemorySearch('tea', { actorWhitelist: ['user', 'admin'] }, engine),
    await handleMemorySearch(' ', {}, engine),
    await handleMemorySearch('tea', {}, undefined),
  ]).toMatchObject([
    { entries: { length: 50 } },
    { entries: [] },
    { code: 'INVALID_ARGS' },
    { code: 'ENGINE_NOT_READY' },
  ]);
});

test('missing and damaged stores only mark their own sections of the snapshot', async () => {
  write('.kivoagent/memory-agent/memory-agent.db', 'This is no database. '.repeat(50));
  const { sections, overview, warnings } = await takeConsoleSnapshot();
  expect(sections).toMatchObject({ apps: { status: 'available' }, usage: { status: 'partial' } });
  expect(overview).toMatchObject({
    memoryEntryCount: null,
    scheduledTaskCount: null,
    sessionCount: 0,
  });
  expect(warnings.map(({ code }) => code)).toEqual([
    'MEMORY_DB_UNAVAILABLE',
    'CRON_DB_UNAVAILABLE',
  ]);
});

test("the snapshot describes the engine's stores, without sensitive memories", async () => {
  const memory = openMemory();
  const kinds = Object.keys(memoryKinds) as MemoryKind[];
  const texts: Partial<Record<MemoryKind, string>> = {
    about_user: 'Has asthma',
    learning: ' Likes\n tea ',
  };
  for (const kind of kinds) memory.save({ kind, text: texts[kind] ?? kind, appId: 'a' });
  const scheduler = new Scheduler({
    path: join(getKivoAgentMemoryDir(), 'jobs.db'),
    runJob: async () => '',
    pushStore: undefined,
    onPushWaiting: undefined,
  });
  onTestFinished(() => scheduler.close());
  scheduler.schedule(
    { fireAt: '2999-01-01T00:00:00Z', prompt: 'Water', responseMode: 'kivoapp_push' },
    'a',
  );
  writeApp(
    { userData },
    'app.local.a',
    { 'index.html': '' },
    { name: 'Plants', capabilities: ['database'] },
  );
  write('skills/kivostrell-build/SKILL.md');
  write('skills/home/cook/SKILL.md', '---\nname: "Cooking"\ndescription: Soups\n---\n');
  write('skills/manifest.json', '{"skills":[{"name":"Cooking","enabled":false}]}');
  write('core-files/long.md', `a${'中'.repeat(110_000)}`);
  const run = {
    appId: 'a',
    inputTokens: 3,
    status: 'error',
    durationMs: 10,
    timestamp: new Date(),
  };
  write('../token-usage/v1/2026-01.kivoagent.jsonl', `${JSON.stringify(run)}\nnull\n{"cut`);

  const snapshot = await takeConsoleSnapshot();
  expect(snapshot).toMatchObject({
    warnings: [],
    overview: { memoryEntryCount: kinds.length, activeScheduledTaskCount: 1 },
    apps: { items: [{ name: 'Plants', hasDb: true, hasStorage: false }] },
    skills: {
      userSkills: [
        { name: 'Cooking', category: 'home', enabled: false, path: 'home/cook/SKILL.md' },
      ],
    },
    schedules: { items: [{ name: 'Water', scheduleKind: 'once', appId: 'a', lastError: null }] },
    usage: {
      sessionCount: 1,
      tokensIn: 3,
      failureCount: 1,
      sessionsLastHour: 1,
      topApps: [{ appId: 'a', count: 1 }],
    },
  });
  expect(snapshot.memory.categories.slice(0, 2)).toMatchObject([
    { summary: 'Likes tea' },
    { count: 1, redacted: true },
  ]);
  expect(snapshot.memory.categories.filter(({ count }) => count === null)).toEqual([]);
  expect(JSON.stringify(snapshot)).not.toContain('asthma');
  expect(snapshot.coreFiles.files.at(-1)).toMatchObject({
    content: `a${'中'.repeat(102_399)}`,
    truncated: true,
  });
  expect(snapshot.skills.toolGroups.find(({ id }) => id === 'memory')?.tools).toEqual([
    'memory_forget',
    'memory_save',
    'memory_search',
  ]);
});
