import {
  closeSync,
  existsSync,
  mkdirSync,
  openSync,
  readFileSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import type {
  HostOwnedToolContext,
  SessionRecord,
  ToolInvokeResult,
} from '@kivostrell/agent-sdk/host';
import { beforeEach, expect, test, vi } from 'vitest';
import { writeApp } from '../../testing/app-views.ts';
import { buildDocx, GIF_HEADER, paragraph, readDocx } from '../../testing/documents.ts';
import { useTemporaryUserData } from '../../testing/user-data.ts';
import { storeAnswer } from '../app-access/answers.ts';
import { isInGrantedFolder } from '../app-bridge/entry.ts';
import { connectPorts } from '../core/ports.ts';
import { approvePath } from '../host-services/path-approvals.ts';
import { appCurrentDocumentHostTools } from './entry.ts';
import { officePorts } from './ports.ts';
import { getKivoOfficeRuntimeHost } from './runtime-host.ts';

vi.mock('../core/desktop.ts', () => ({
  getDesktop: () => ({ dialogs: { message: async () => ({ button: 1 }) } }),
}));
connectPorts(officePorts, { isInGrantedFolder });

const appId = 'app.local.writer';
const host = getKivoOfficeRuntimeHost();
let root: string;

beforeEach(async () => {
  root = await useTemporaryUserData();
  vi.stubEnv('KIVOSTRELL_USER_DATA_DIR', join(root, 'tmp', 'user-data'));
  vi.stubEnv('TMPDIR', join(root, 'tmp'));
});

function write(name: string, content: string | Buffer = buildDocx(paragraph('one two'))): string {
  const path = join(root, name);
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, content);
  return path;
}

test('a document is classified by its cleaned name', async () => {
  const cases: [input: { name: string; mimeType?: string }, view: object][] = [
    [{ name: 'a/b:c*.DOCX' }, { name: 'a_b_c_.DOCX', status: 'ready', documentType: 'word' }],
    [{ name: ' .. ' }, { name: 'document.bin', fileType: 'bin', status: 'unsupported' }],
    [{ name: 'notes' }, { blockedReason: 'Unsupported file type: (none)' }],
    [{ name: 'a.pdf' }, { status: 'pdf-ready', mimeType: 'application/pdf' }],
    [{ name: 'a.xlsx', mimeType: 'x/wordprocessing' }, { documentType: 'word' }],
  ];
  for (const [input, view] of cases)
    expect(await host.createSession(appId, input)).toMatchObject(view);
});

test('a session is replaced, restored, exported and disposed of, by its own app only', async () => {
  const created = await host.createSession(appId, { name: 'a.txt', base64: btoa('first') });
  const { sessionId: id, workspacePath } = created;
  const whileReplaced = openSync(workspacePath, 'r');
  const replaced = await host.replaceSessionFile(appId, id, write('tmp/b.txt', 'second'));
  expect(replaced).toMatchObject({
    version: 2,
    size: 6,
    snapshots: [{ label: 'import' }, { label: 'before-replace-session-file' }],
  });
  // Overwritten in place, the document would be lost when the disk is full.
  expect(readFileSync(whileReplaced, 'utf8')).toBe('first');
  closeSync(whileReplaced);
  await host.restoreSession(appId, id, created.snapshots[0]?.snapshotId ?? '');
  expect(await host.exportSession(appId, id)).toMatchObject({ base64: btoa('first'), version: 3 });

  const taken = await Promise.all(
    Array.from({ length: 21 }, () => host.snapshotSession(appId, id)),
  );
  expect(host.getSession(appId, id)?.snapshots).toHaveLength(20);
  expect(taken.slice(0, 2).map(({ path }) => existsSync(path))).toEqual([false, true]);

  await expect(host.exportSession('app.local.other', id)).rejects.toThrow('session not found');
  expect(await host.disposeSession('app.local.other', id)).toEqual({ ok: true, disposed: false });
  truncateSync(workspacePath, 100 * 2 ** 20 + 1);
  await expect(host.exportSession(appId, id)).rejects.toThrow('export exceeds 104857600 bytes');
  expect(await host.disposeSession(appId, id)).toEqual({ ok: true, disposed: true });
  expect(existsSync(workspacePath)).toBe(false);
});

test('only trusted files can be imported', async () => {
  vi.stubEnv('KIVOOFFICE_TRUSTED_SOURCE_ROOTS', ` ${join(root, 'a')} `);
  approvePath(write('home/picked.docx'), appId);
  approvePath(write('home/for-other.docx'), 'app.local.other');
  approvePath(write('home/for-chat.docx'));
  const token = write('tmp/user-data/cli-bridge.json');
  symlinkSync(token, join(root, 'tmp/link.docx'));
  const ofOther = await host.createSession('app.local.other', { name: 'a.docx' });
  const trusted = ['a/x.bin', 'tmp/x.docx', `tmp/user-data/apps/${appId}/x.docx`].map((name) =>
    write(name),
  );
  for (const sourcePath of [...trusted, join(root, 'home/picked.docx')]) {
    expect(await host.createSession(appId, { sourcePath })).toMatchObject({ sourcePath });
  }
  const foreign = [
    'ab/x.docx',
    'tmp/agent.sock',
    'home/for-other.docx',
    'home/for-chat.docx',
    'home/sibling.docx',
    'tmp/user-data/apps/other/x.docx',
    'tmp/user-data/app-data/other/files/x.docx',
  ];
  const refused = [
    ...foreign.map((name) => write(name)),
    token,
    join(root, 'tmp/link.docx'),
    ofOther.workspacePath,
  ];
  for (const sourcePath of refused) {
    await expect(host.createSession(appId, { sourcePath }), sourcePath).rejects.toThrow(
      'only allowed from trusted',
    );
  }
});

/** No view exists, so a reload falls back to the session's tool. */
async function startSession() {
  const app = { path: undefined as string | undefined, reloads: [] as unknown[] };
  const session = { appId, attachedPaths: new Set() } as unknown as SessionRecord;
  const context = {
    appId,
    signal: new AbortController().signal,
    async invokeSessionTool(name, args): Promise<ToolInvokeResult> {
      if (name === 'reloadActiveDocumentFromSource')
        return { ok: true, data: app.reloads.push(args) };
      if (!app.path) return { ok: false, error: 'timeout' };
      return { ok: true, data: { ok: true, data: { activeDocument: { originalPath: app.path } } } };
    },
  } as HostOwnedToolContext;
  expect(await appCurrentDocumentHostTools(session, { hasSessionTool: () => false })).toEqual([]);
  const [, replacer, inserter] = await appCurrentDocumentHostTools(session, {
    hasSessionTool: () => true,
  });
  const replace = async (...pairs: [string, string][]) =>
    replacer?.execute(
      { replacements: pairs.map(([find, to]) => ({ find, replace: to })) },
      context,
    );
  return { app, replace, insert: (args: object) => inserter?.execute(args, context) };
}

test('parallel edits all arrive, also while the app does not answer', async () => {
  const { app, replace } = await startSession();
  expect(await replace(['one', '1'])).toMatchObject({
    error: expect.stringContaining('no current document'),
  });
  const base64 = buildDocx(paragraph('one two three')).toString('base64');
  const { workspacePath } = await host.createSession(appId, { name: 'a.docx', base64 });
  app.path = workspacePath;
  await Promise.all([replace(['one', '1']), replace(['two', '2'])]);
  app.path = undefined;
  expect(await replace(['three', '3'])).toMatchObject({ data: { snapshotFromCache: true } });
  const edited = readFileSync(workspacePath);
  expect(readDocx(edited)['word/document.xml']).toContain('>1 2 3<');
  expect(app.reloads[2]).toMatchObject({
    sourcePath: workspacePath,
    contentBase64: edited.toString('base64'),
  });
});

test("the tools keep to the app's own reach and refuse bad input", async () => {
  const [granted, readOnly, foreign] = [
    write('rw/a.docx'),
    write('ro/a.docx'),
    write('home/a.docx'),
  ];
  symlinkSync(foreign, join(root, 'rw/link.docx'));
  writeApp(
    { userData: join(root, 'tmp/user-data') },
    appId,
    { 'index.html': '' },
    {
      capabilities: ['host.fs.external'],
      external_roots: ['rw', 'ro'].map((id) => ({ id, default: join(root, id), access: id })),
    },
  );
  storeAnswer(appId, 'host.fs.external', true);
  const { app, replace, insert } = await startSession();
  const refusal = (text: string) => ({ ok: false, error: expect.stringContaining(text) });
  for (app.path of [readOnly, foreign, join(root, 'rw/link.docx')]) {
    expect(await replace(['one', '1']), app.path).toEqual(refusal('no write access'));
  }
  app.path = write('rw/a.odt');
  expect(await replace(['one', '1'])).toEqual(refusal('currently support .docx only'));

  app.path = granted;
  expect([
    await replace(),
    await replace(['', 'x']),
    await replace(['one', '\0']),
    await replace(['one', 'a'], ['one', 'b']),
    await replace(['six', '6']),
    await insert({}),
    await insert({ imagePath: write('home/private.gif', GIF_HEADER) }),
    await insert({ imagePath: write('rw/a.bmp') }),
  ]).toEqual(
    [
      'at least one',
      'find: must not be empty',
      'control characters',
      'two different',
      'no requested text',
      'imagePath is required',
      'did not allow',
      'only PNG',
    ].map(refusal),
  );
  expect(app.reloads).toEqual([]);
  expect(await insert({ imagePath: write('ro/a.gif', GIF_HEADER), widthInches: 99 })).toMatchObject(
    {
      data: { widthInches: 7.5, imageSize: { width: 200, height: 100 }, insertedAfterText: null },
    },
  );
});
