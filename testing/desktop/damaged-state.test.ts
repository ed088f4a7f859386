// Files that were damaged or deleted while the desktop was closed.
import { appendFileSync, globSync, rmSync, statSync, truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { checkScreen } from '../check-screen.ts';
import { type OpenDesktop, openDesktop } from '../desktop-driver.ts';
import { startModelServer } from '../model-server.ts';
import { reloadShell } from '../reload-shell.ts';
import { say } from '../scripted-chat.ts';

async function open(home?: string): Promise<OpenDesktop> {
  const desktop = await openDesktop({ ...(home && { home }) });
  onTestFinished(async () => void (await desktop.close()));
  return desktop;
}

test('lost files are named, and the main chat comes back from the others', async () => {
  const model = await startModelServer({
    turns: (_request, index) => ({ text: `Answer ${index}` }),
  });
  onTestFinished(() => model.close());
  const first = await open();
  const { home, userData } = first;
  await first.call('safeEncryptStore', 'kivoagent', 'api-key', 'the-key');
  await first.call('safeEncryptStore', 'kivoagent', 'official-jwt', 'a-login');
  await first.call('appPermissionsSet', 'demo', 'network', false);
  const connectModel = async (desktop: OpenDesktop) => {
    await desktop.shell.evaluate((url) => {
      localStorage['kivoagent-provider'] = 'anthropic';
      localStorage['kivoagent-model'] = 'scripted-model';
      localStorage['kivoagent-base-url'] = url;
    }, model.url);
    await reloadShell(desktop.shell);
  };
  await connectModel(first);
  await say(first.shell, 'Forget this');
  await first.shell.getByRole('log').getByText('Answer 0').waitFor();
  const { activeSessionId } = (await first.call('kivoagentSessionList', 'main-chat')) as {
    activeSessionId: string;
  };
  await first.call('kivoagentSessionDelete', 'main-chat', activeSessionId);
  await reloadShell(first.shell);
  await say(first.shell, 'Remember this');
  await first.shell.getByRole('log').getByText('Answer 1').waitFor();
  await first.close({ keepsHome: true });

  for (const log of globSync(
    join(userData, 'web-profile/Default/Storage/ext/**/Local Storage/leveldb/*.log'),
  )) {
    truncateSync(log, statSync(log).size >> 1);
  }
  const storageFile = join(userData, 'shell-storage.db');
  writeFileSync(storageFile, 'no database'.repeat(100));
  rmSync(join(userData, '.kivostrell/app-permissions.json'));
  truncateSync(join(userData, 'apps-index.db'));
  writeFileSync(join(home, '.kivostrell/app-data/kivoagent/secrets/official-jwt.v2.json'), '{');
  const [sessionLog = ''] = globSync(join(userData, 'kivoagent/sessions/main-chat.logs/*.jsonl'));
  appendFileSync(sessionLog, '{"kind":');

  const second = await open(home);
  await connectModel(second);
  await second.shell.getByRole('log').getByText('Remember this').waitFor();
  expect(await second.shell.getByText('Forget this').count()).toBe(0);
  await say(second.shell, 'Still there?');
  await second.shell.getByRole('log').getByText('Answer 1').waitFor();
  await second.shell.getByRole('log').getByText('Answer 2').waitFor();
  await second.call('safeDecryptLoad', 'kivoagent', 'official-jwt');
  const notices = ({ shell }: OpenDesktop) =>
    shell.getByRole('alert').getByRole('listitem').allTextContents();
  await expect
    .poll(() => notices(second))
    .toEqual(
      expect.arrayContaining([
        expect.stringMatching(/^A saved key or login cannot be read.*official-jwt/),
        expect.stringContaining('built-in browser was damaged or deleted'),
        expect.stringContaining(`A copy is kept at ${storageFile}.damaged-`),
        expect.stringContaining(`A copy is kept at ${sessionLog}.damaged-`),
        expect.stringContaining('apps-index.db was deleted or emptied'),
        expect.stringContaining('permissions that you had switched off'),
      ]),
    );
  expect(await notices(second)).toHaveLength(6);
  await checkScreen(second, 'lost-files');
  await second.shell.evaluate("location.search = 'shell_theme=planc'");
  await second.shell.locator('.glass-layout').waitFor();
  await checkScreen(second, 'lost-files-glass');
  await second.shell.getByRole('button', { name: 'Got it' }).click();
});
