import { globSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { replaceFileSync } from '@kivostrell/node-kit/atomic-write';
import { expect, onTestFinished, test, vi } from 'vitest';
import { getServerFolders } from '../../contracts/authoring/server-folders.ts';
import { authoringServerEnv } from '../../testing/authoring-server.ts';
import { removeAppRecords } from './remove-app-records.ts';

test("a deleted app's plans and old workspaces go with it, also those of its draft", async () => {
  const env = authoringServerEnv();
  for (const [name, value] of Object.entries(env)) vi.stubEnv(name, value);
  onTestFinished(() => void vi.unstubAllEnvs());
  const root = env.KIVOSTRELL_AUTHORING_PLAN_ROOT;
  for (const [planId, appId] of Object.entries({ own: 'APP-1', other: 'APP-2' })) {
    replaceFileSync(join(root, 'plans', `${planId}.json`), JSON.stringify({ appId }));
    replaceFileSync(join(root, 'plan-events', `${planId}.jsonl`), '');
  }
  const { draftsRoot } = getServerFolders(env.KIVOSTRELL_USER_DATA_DIR, env);
  const history = join(draftsRoot, '.history');
  for (const appId of ['APP-1', 'APP-2']) {
    replaceFileSync(join(history, appId, 'run-1', '.uploads', 'letter.txt'), 'private');
  }
  await removeAppRecords('app.local.app-1');
  expect(readdirSync(history)).toEqual(['APP-2']);
  expect(globSync('*/*', { cwd: root }).sort()).toEqual([
    join('plan-events', 'other.jsonl'),
    join('plans', 'other.json'),
  ]);
});
