import { existsSync, mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { DesktopApi } from '../../contracts/ipc/desktop-api.ts';
import { type OpenDesktop, openDesktop } from '../desktop-driver.ts';

let desktop: OpenDesktop;
beforeAll(async () => {
  desktop = await openDesktop();
});
afterAll(() => desktop?.close());

test('the shell page picks, reads and saves the files that the user chooses', async () => {
  const chosen = join(desktop.home, 'image.bin');
  const target = join(desktop.home, 'copy.bin');
  writeFileSync(chosen, Uint8Array.from([0, 200, 255]));
  await desktop.answer('open-dialog', [chosen]);
  expect(await desktop.call('dialogPick', ['.bin'])).toMatchObject({ filePath: chosen, size: 3 });
  expect(await desktop.call('dialogReadFile', chosen, true)).toEqual({ ok: true, content: 'AMj/' });

  expect(await desktop.call('dialogWriteFile', target, 'AMj/', 'base64')).toMatchObject({
    ok: false,
  });
  await desktop.answer('save-dialog', target);
  await desktop.call('dialogSave', 'copy.bin');
  expect(await desktop.call('dialogWriteFile', target, 'AMj/', 'base64')).toEqual({ ok: true });
  expect([...readFileSync(target)]).toEqual([0, 200, 255]);

  const secret = join(desktop.home, 'secret.txt');
  const link = join(desktop.userData, 'apps', 'link.txt');
  writeFileSync(secret, '');
  mkdirSync(dirname(link), { recursive: true });
  symlinkSync(secret, link);
  for (const path of [secret, link, `${dirname(link)}/../../secret.txt`, `file://${chosen}`]) {
    expect(await desktop.call('dialogReadFile', path), path).toMatchObject({ ok: false });
    expect(await desktop.call('dialogWriteFile', path, '', 'utf-8')).toMatchObject({ ok: false });
  }
});

test('a file that the shell page hands over is saved where the user wants it', async () => {
  const target = join(desktop.home, 'hello.txt');
  await desktop.answer('save-dialog', target);
  await desktop.shell.evaluate(() => {
    const link = document.createElement('a');
    link.href = URL.createObjectURL(new Blob(['hello']));
    link.download = 'hello.txt';
    link.click();
  });
  await expect.poll(() => existsSync(target) && readFileSync(target, 'utf8')).toBe('hello');
});

test("the shell page works with an app's database beside the app's copies", async () => {
  const database = join(desktop.userData, 'app-databases', 'app.local.notes.db');
  await desktop.call('sqliteExec', 'app.local.notes', 'CREATE TABLE notes (text)');
  await desktop.call('sqliteExec', 'app.local.notes', 'INSERT INTO notes VALUES (?)', ['hello']);
  expect(await desktop.call('sqliteQuery', 'app.local.notes', 'SELECT * FROM notes')).toEqual({
    ok: true,
    rows: [{ text: 'hello' }],
  });
  expect(existsSync(database)).toBe(true);
  const bytes = await desktop.shell.evaluate(async () => {
    const { desktopAPI } = window as unknown as { desktopAPI: DesktopApi };
    const sql = 'SELECT ? AS image';
    const reply = await desktopAPI.sqliteQuery?.('app.local.notes', sql, [Uint8Array.of(0, 255)]);
    const image = reply?.ok && reply.rows[0]?.image;
    return image instanceof Uint8Array && [...image];
  });
  expect(bytes).toEqual([0, 255]);
});

test('texts and images are copied, other data is not', async () => {
  expect(await desktop.call('clipboardWrite', { text: 'copied' })).toEqual({
    ok: true,
    type: 'text/plain',
  });
  expect(await desktop.call('clipboardRead')).toBe('copied');
  await desktop.call('clipboardWrite', '**bold**', '<b>bold</b>');
  expect(await desktop.call('clipboardRead')).toBe('**bold**');
  const pasted = desktop.shell.evaluate(
    () =>
      new Promise((resolve) => {
        const readHtml = ({ clipboardData }: ClipboardEvent) =>
          resolve(clipboardData?.getData('text/html'));
        addEventListener('paste', readHtml, { once: true, capture: true });
      }),
  );
  await desktop.shell.keyboard.press('Control+v');
  expect(await pasted).toContain('<b>bold</b>');
  const png = readFileSync('resources/icon.png', 'base64');
  expect(await desktop.call('clipboardWrite', { imagePngBase64: png })).toEqual({
    ok: true,
    type: 'image/png',
  });
  expect(await desktop.call('clipboardWrite', { imagePngBase64: 'AMj/' })).toEqual({
    ok: false,
    error: 'Invalid PNG clipboard payload',
  });
});

test('a part of the shell page is captured as a small JPEG', async () => {
  const image = await desktop.call('captureRegion', { x: 0.4, y: 0, width: 800, height: 400 });
  const size = await desktop.shell.evaluate(async (base64) => {
    const image = new Image();
    image.src = `data:image/jpeg;base64,${base64}`;
    await image.decode();
    return [image.naturalWidth, image.naturalHeight];
  }, image);
  expect(size).toEqual([512, 256]);
});
