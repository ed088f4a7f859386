// Start-up with a state file corrupted by a failing disk or another program.
import { randomUUID } from 'node:crypto';
import { cp, mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import type { SessionRecord } from '@kivostrell/agent-sdk/host';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { loadTranscript, saveTranscript } from '../main/agent-host/transcripts.ts';
import { buildAppLayoutForBranchOps } from '../main/app-branch/branch-deps.ts';
import { readMeta } from '../main/app-branch/meta.ts';
import { executeMerge } from '../main/app-branch/ops.ts';
import { getAppContainerDir, resolveAppDir } from '../main/app-home/app-paths.ts';
import { registerLocalVariant } from '../main/app-index/lineage.ts';
import { markDeletedAppTombstone } from '../main/app-index/tombstones.ts';
import { recoverApps } from '../main/app-lifecycle/start-up.ts';
import { dismissDamagedFiles, listDamagedFiles } from '../main/core/damage-reports.ts';
import { getUserDataDir } from '../main/core/paths.ts';
import { checkStateFiles, recordStateFiles } from '../main/core/state-inventory.ts';
import { readFeishuConfig, writeFeishuConfig } from '../main/feishu/config.ts';
import { createFileBroker } from '../main/file-broker/file-broker.ts';
import { AppHealthMonitor } from '../main/logs/app-health.ts';
import { appendJsonlEvent } from '../main/logs/envelope.ts';
import { readJsonlTail } from '../main/logs/log-reader.ts';
import { AppSeqAllocator } from '../main/logs/sequence.ts';
import { updateConfig } from '../main/marketplace/config.ts';
import { savePublishRecord } from '../main/marketplace/publish-records.ts';
import { ToolGrants } from '../main/mcp-proxy/tool-grants.ts';
import { ShareAudit, VisitorStorage } from '../main/share/databases.ts';
import { readBetaChannelPref, writeBetaChannelPref } from '../main/updates/channel-preference.ts';
import { readWechatConfig, writeWechatConfig } from '../main/wechat/config.ts';
import { useTemporaryUserData } from './user-data.ts';

const warnings: string[] = [];

beforeEach(async () => {
  await useTemporaryUserData();
  vi.spyOn(console, 'log').mockReturnValue();
  vi.spyOn(console, 'warn').mockImplementation((...parts) => void warnings.push(parts.join(' ')));
});

const damages: Record<string, (path: string) => Promise<unknown>> = {
  emptied: (path) => writeFile(path, ''),
  halved: async (path) => {
    const content = await readFile(path);
    await writeFile(path, content.subarray(0, content.length / 2));
  },
  'filled with zeros': async (path) => writeFile(path, Buffer.alloc((await readFile(path)).length)),
  deleted: (path) => rm(path),
};

/** An app at revision 3 with both copies, an edit since its last merge and some history. */
async function makeApp(appId: string): Promise<void> {
  const allocator = new AppSeqAllocator();
  const broker = createFileBroker(allocator);
  const write = (content: string, expectedAppRev: number) =>
    broker.writeAppFile({ appId, relativePath: 'index.html', content, expectedAppRev });
  await write('first', 0);
  await write('stable', 1);
  await executeMerge(buildAppLayoutForBranchOps(appId));
  await write('edited', 2);
  for (const logFile of ['lifecycle', 'runtime-errors'] as const) {
    for (const event_type of ['one', 'two']) {
      const event = { app_id: appId, app_rev: 3, source: 'main', event_type, payload: {} } as const;
      appendJsonlEvent(allocator, logFile, event);
    }
  }
  await new AppHealthMonitor().recomputeNow(appId);
}

/** The start-up warning for each file. Nothing depends on the last three, so they cause none. */
const files = {
  'meta.json': /not a valid app record|lost record/,
  '.app-rev': /lost revision/,
  'rev-log.jsonl': /Inconsistent state|Rev mismatch/,
  'lifecycle.jsonl': /^$/,
  'runtime-errors.jsonl': /^$/,
  'branch/app-health.json': /^$/,
};

test.each(Object.keys(damages))(
  'a state file that was %s takes nothing along, and what is lost is named',
  async (damage) => {
    for (const [file, told] of Object.entries(files)) {
      const appId = `app.${file}`;
      const container = getAppContainerDir(appId);
      await makeApp(appId);
      await damages[damage]?.(join(container, file));
      warnings.length = 0;
      await recoverApps();

      const page = (mode: 'main' | 'branch') =>
        readFile(join(resolveAppDir(appId, mode), 'index.html'), 'utf8');
      expect([await page('main'), await page('branch')], file).toEqual(['stable', 'edited']);
      expect((await readMeta(container))?.hasMain, file).toBe(true);

      expect(warnings.filter((line) => line.includes(appId)).join(), file).toMatch(told);
      const rev = await createFileBroker(new AppSeqAllocator())
        .getAppRev(appId)
        .catch((error: Error) => error.message);
      // The revision is stored in two files; without the log it cannot be confirmed as the latest.
      if (file !== 'rev-log.jsonl') expect(rev, file).toBe(3);
      for (const log of ['lifecycle', 'runtime-errors', 'rev-log'] as const) {
        if (file !== `${log}.jsonl`) expect(await readJsonlTail(appId, log), file).not.toEqual([]);
      }
      await new AppHealthMonitor().recomputeNow(appId);
    }
  },
);

/** For each file of the profile, a use that reads it and then writes it. */
const profileFiles: Record<string, (path: string) => unknown> = {
  'local-variants.json': () => registerLocalVariant(randomUUID()),
  'deleted-app-tombstones.json': () => markDeletedAppTombstone('app.gone'),
  'tool-grants.json': (path) => new ToolGrants(path).add({ appId: 'a', subject: 'b' }, 'always'),
  'update-channel-pref.json': () => writeBetaChannelPref(!readBetaChannelPref()),
  '.kivostrell/marketplace-config.json': () => updateConfig((config) => config),
  '.kivostrell/marketplace-publish-records.json': () => savePublishRecord('app.a', '1.0.0'),
  'feishu-bridge/config.json': () =>
    writeFeishuConfig(readFeishuConfig() ?? { appId: 'a', domain: 'lark', enabled: true }),
  'wechat-bridge/config.json': () =>
    writeWechatConfig(
      readWechatConfig() ?? { accountId: 'a', botId: 'a', baseUrl: 'a', enabled: true },
    ),
  'kivoagent/app-agents/app.a/panel.json': () => {
    const session = { appId: 'app.a', name: 'panel' } as SessionRecord;
    saveTranscript(session, loadTranscript(session));
  },
  'apps/share-audit.db': () => new ShareAudit().dispose(),
  'apps/app.a/share-storage.db': () => {
    const storage = new VisitorStorage();
    storage.set('app.a', 'key', 1);
    storage.close('app.a');
  },
};

test.each(['halved', 'filled with zeros'])(
  'a profile file that was %s is named and kept, and its feature works again',
  async (damage) => {
    for (const [file, use] of Object.entries(profileFiles)) {
      const path = join(getUserDataDir(), file);
      await use(path);
      await damages[damage]?.(path);
      const remains = await readFile(path);
      await use(path);

      expect(warnings.join(), file).toContain(`${path} is damaged`);
      const names = await readdir(dirname(path));
      const aside = names.find((name) => name.startsWith(`${basename(path)}.damaged`)) ?? '';
      expect(await readFile(join(dirname(path), aside)), file).toEqual(remains);
    }
  },
);

test('a start reports each profile file that was deleted since the last quit', async () => {
  for (const [file, use] of Object.entries(profileFiles)) {
    const path = join(getUserDataDir(), file);
    await use(path);
    recordStateFiles();
    await rm(path);
    dismissDamagedFiles([path]);
    checkStateFiles();
    expect(listDamagedFiles(), file).toContainEqual({ kind: 'missing', path });
  }
});

test('a start reports what was lost since the last quit, and nothing after a crash', async () => {
  vi.stubEnv('HOME', getUserDataDir());
  vi.stubEnv('USERPROFILE', getUserDataDir());
  const start = () => {
    dismissDamagedFiles(listDamagedFiles().map(({ path }) => path));
    checkStateFiles();
    return listDamagedFiles().map(({ kind }) => kind);
  };
  const storage = 'web-profile/Default/Storage/ext/ia/b=/0D6E/Local Storage/leveldb/000003.log';
  const cases: [file: string, noticed: string[], kind: string][] = [
    ['app-databases/app.a.db', ['emptied', 'deleted'], 'missing'],
    ['kivoagent/sessions/main-chat.logs/a.jsonl', ['emptied', 'deleted'], 'missing'],
    ['.kivostrell/app-data/.secret-store-key', ['emptied', 'deleted'], 'missing'],
    [storage, Object.keys(damages), 'web-storage'],
    ['sdk-iframe-port.json', [], ''],
  ];
  for (const [file, noticed, kind] of cases) {
    const path = join(getUserDataDir(), file);
    await mkdir(dirname(path), { recursive: true });
    for (const [name, damage] of Object.entries({
      ...damages,
      kept: async (_path: string) => {},
    })) {
      await writeFile(path, 'content');
      recordStateFiles();
      await damage(path);
      expect(start(), `${file} ${name}`).toEqual(noticed.includes(name) ? [kind] : []);
      // The program removes the file itself, and crashes.
      await rm(path, { force: true });
      expect(start(), `${file} ${name}, removed`).toEqual([]);
    }
  }

  // Copied to another computer without the folder beside it.
  const secrets = join(getUserDataDir(), '.kivostrell/app-data');
  for (const keyThere of [undefined, 'its own key']) {
    const file = join(secrets, 'app.a/secrets/token.v2.json');
    await mkdir(dirname(file), { recursive: true });
    await writeFile(join(secrets, '.secret-store-key'), 'key');
    await writeFile(file, '{}');
    recordStateFiles();
    await rm(secrets, { recursive: true });
    if (keyThere) {
      await mkdir(secrets);
      await writeFile(join(secrets, '.secret-store-key'), keyThere);
    }
    expect(start(), keyThere).toEqual(['secrets-missing']);
  }
});

test('a backup that is copied over the files of a crash is what the next start finds', async () => {
  const path = join(getUserDataDir(), 'app-databases/app.a.db');
  await mkdir(dirname(path), { recursive: true });
  const open = () => {
    const database = new DatabaseSync(path);
    database.exec('PRAGMA journal_mode = WAL; CREATE TABLE IF NOT EXISTS notes (text)');
    return database;
  };
  const write = (text: string) => {
    const database = open();
    database.exec(`INSERT INTO notes VALUES ('${text}')`);
    return database;
  };
  const read = () => {
    using database = open();
    return database
      .prepare('SELECT text FROM notes')
      .all()
      .map(({ text }) => text);
  };
  const [backup, crashed] = [`${getUserDataDir()} backup`, `${getUserDataDir()} crashed`];
  onTestFinished(async () => {
    for (const folder of [backup, crashed]) await rm(folder, { recursive: true, force: true });
  });
  const copy = (from: string, to: string) =>
    cp(from, to, { recursive: true, preserveTimestamps: true });

  write('old').close();
  recordStateFiles();
  await copy(getUserDataDir(), backup);
  checkStateFiles();
  using running = write('new');
  await copy(getUserDataDir(), crashed);
  running.close();

  // What the crash left behind counts, until it is replaced.
  await rm(getUserDataDir(), { recursive: true });
  await copy(crashed, getUserDataDir());
  checkStateFiles();
  expect(read()).toEqual(['old', 'new']);

  await rm(getUserDataDir(), { recursive: true });
  await copy(crashed, getUserDataDir());
  await copy(backup, getUserDataDir());
  checkStateFiles();
  expect(read()).toEqual(['old']);
});
