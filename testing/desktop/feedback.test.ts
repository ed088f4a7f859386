import { execFileSync } from 'node:child_process';
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { gunzipSync, gzipSync } from 'node:zlib';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { checkScreen } from '../check-screen.ts';
import { type OpenDesktop, openDesktop } from '../desktop-driver.ts';
import { type ModelServer, startModelServer } from '../model-server.ts';
import { openScriptedChat, say } from '../scripted-chat.ts';
import { startAnalyticsService, startFeedbackService } from '../services/feedback.ts';

const KEY = `sk-ant-${'planted'.repeat(4)}`;
const EMAIL = 'planted@example.org';
const PEM = '-----BEGIN PRIVATE KEY-----\nplanted\n-----END PRIVATE KEY-----';
const report = {
  issue_type: 'capability_not_implemented',
  severity: 'degraded',
  user_request: `Mail the list to ${EMAIL}`,
  failure: 'Apps cannot send mail.',
  suggestion: 'Add a mail capability.',
  attempted: `Called the API with ${KEY}`,
  unknown_field: KEY,
};

let model: ModelServer;
let service: Awaited<ReturnType<typeof startFeedbackService>>;
let analytics: Awaited<ReturnType<typeof startAnalyticsService>>;
let desktop: OpenDesktop;

beforeAll(async () => {
  const text = `I wrote a report.\n<!--KIVO_PLATFORM_REPORT:${JSON.stringify(report)}-->`;
  model = await startModelServer({ turns: () => ({ text }) });
  [service, analytics] = await Promise.all([startFeedbackService(), startAnalyticsService()]);
  desktop = await openScriptedChat(model, undefined, {
    KIVOSTRELL_FEEDBACK_API: `${service.url}/`,
    KIVOSTRELL_ANALYTICS_URL: `${analytics.url}/ignored`,
  });
});
afterAll(async () => {
  await desktop?.close();
  await Promise.all([model, service, analytics].map((server) => server?.close()));
});

const button = (name: string | RegExp) => desktop.shell.getByRole('button', { name, exact: true });
const see = (text: string) => desktop.shell.getByText(text).first().waitFor();
const openedPages = async () =>
  JSON.stringify(await desktop.asked()).match(/http:\/\/127[^"]+lang=[^"]+/g) ?? [];

test('the uploaded bundle holds every log and no planted secret', async () => {
  const logs = join(desktop.userData, 'logs');
  const records = [
    { message: `Refused:\n${KEY}` },
    // What apps write to the console.
    { type: 'runtime_exception', message: 'planted diary' },
    { source_id: 'kivoshell://frames/app.local.diary/index.html', message: 'planted diary' },
  ];
  const lines = [
    `before ${KEY} ${EMAIL}`,
    PEM,
    'after',
    ...records.map((one) => JSON.stringify(one)),
  ];
  const planted = `${lines.join('\n')}\n`;
  const names = [...readdirSync(logs), 'kivoagent-stderr.jsonl', 'notes.txt'];
  for (const name of names) writeFileSync(join(logs, name), planted, { flag: 'a' });
  writeFileSync(join(logs, 'renderer-console.1.gz'), gzipSync(planted));
  writeFileSync(join(logs, 'broken.1.gz'), planted);
  await button('Feedback').click();
  await button('Continue').waitFor();
  await checkScreen(desktop, 'feedback-dialog');
  await button('Continue').click();
  await expect.poll(openedPages).toEqual([expect.stringContaining('&log=logs%2F1.tar.gz')]);

  const folder = join(desktop.home, 'unpacked');
  mkdirSync(folder);
  execFileSync('tar', ['-xzf', '-', '-C', folder], { input: service.bundles[0] });
  const packed = readdirSync(join(folder, 'logs'));
  expect(packed).toEqual(expect.arrayContaining([...names, 'renderer-console.1.gz']));
  for (const name of [...names, 'renderer-console.1.gz']) {
    const bytes = readFileSync(join(folder, 'logs', name));
    const text = String(name.endsWith('.gz') ? gunzipSync(bytes) : bytes);
    expect(text, name).toContain('before [API_KEY] [EMAIL]\n[PEM_KEY]\nafter');
  }
  expect(String(gunzipSync(service.bundles[0] ?? ''))).not.toContain('planted');
});

test('a failed upload is reported, and the page opens without a key', async () => {
  service.refusals = { '/storage': 403 };
  await button('Feedback').click();
  await button('Continue').click();
  await see('could not be attached (PUT returned 403)');
  await expect.poll(async () => (await openedPages())[1]).toMatch(/lang=en$/);
  await desktop.shell.keyboard.press('Escape');
});

test('the agent’s report is redacted, and sent only when the user submits it', async () => {
  await say(desktop.shell, 'Report that, please');
  await see('Mail the list to [EMAIL]');
  await checkScreen(desktop, 'feedback-card');
  expect(await desktop.shell.getByRole('log').innerText()).not.toMatch(/planted|PLATFORM_REPORT/);
  service.refusals = { '/api': 429 };
  await button('Submit').click();
  await see('The report was not sent');
  service.refusals = {};
  await button('Submit').click();
  await see('Feedback sent');
  expect(service.reports).toMatchObject([
    { text: 'Mail the list to [EMAIL]', metadata: { attempted: 'Called the API with [API_KEY]' } },
  ]);
  expect(JSON.stringify(service.reports)).not.toContain('planted');
  await expect
    .poll(() => analytics.batches.flatMap(({ events }) => events.map((one) => one.event_type)))
    .toContain('agent_run');
});

test('the feedback page sends the text, the screenshots and the key of the logs', async () => {
  // The shell's window is the only browser at hand, so the page runs in a tab of its own there.
  const page = await desktop.shell.context().newPage();
  await page.goto((await openedPages())[0] ?? '');
  const submit = page.getByRole('button', { name: 'Submit Feedback' });
  await page.getByRole('textbox').fill(' four ');
  expect(await submit.isDisabled()).toBe(true);
  await page.getByRole('textbox').fill('The list is empty.');
  await page.evaluate(() => {
    const dataTransfer = new DataTransfer();
    for (const name of 'abcdef')
      dataTransfer.items.add(new File([name], name, { type: 'image/png' }));
    document.dispatchEvent(new DragEvent('drop', { dataTransfer }));
  });
  await page.getByText('up to 5 screenshots').waitFor();
  await page.getByRole('button', { name: 'Remove' }).nth(1).click();
  const folder = process.env.KIVOSTRELL_SCREENSHOTS;
  if (folder) await page.screenshot({ path: join(folder, 'feedback-page.png') });
  await submit.click();
  await page.getByText('has been received').waitFor();
  expect(service.reports.at(-1)).toMatchObject({
    text: 'The list is empty.',
    metadata: { log: 'logs/1.tar.gz' },
    files: ['screenshot', 'screenshot2', 'screenshot3', 'screenshot4'],
  });
});

test('without service addresses the screens say so before a click, or offer no entry', async () => {
  await desktop.close();
  desktop = await openDesktop();
  await button('Settings').click();
  await see('No update service is set');
  const missing = [button('Feedback'), button('Check for Updates'), button(/^Beta versions/)];
  for (const entry of missing) expect(await entry.count()).toBe(0);
  await button(/^Send Feedback No feedback service is set/).click();
  await see('No feedback service is set');
  expect(await button('Continue').count()).toBe(0);
  expect(await desktop.call('uploadFeedbackLogs')).toMatchObject({ code: 'E_NO_SERVICE' });
  await desktop.shell.keyboard.press('Escape');
  await checkScreen(desktop, 'feedback-row');
  await button(/^Model Settings/i).click();
  await desktop.shell.getByRole('tab', { name: 'Official Key' }).waitFor();
  expect(await desktop.shell.getByRole('tab', { name: 'Free Trial' }).count()).toBe(0);
  await checkScreen(desktop, 'no-service');
});
