// A view cannot print, so its page is archived and the copy is printed in a minimised window.
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { Connection, ProtocolSession } from './browser/protocol.ts';
import type { PrintOptions } from './interface.ts';
import { withTimeout } from './timeout.ts';

const PRINT_TIMEOUT_MS = 60_000;
const PAPER_INCHES = { A4: [8.27, 11.69], Letter: [8.5, 11] };
const MARGIN_INCHES = { default: 0.4, minimum: 0.1, none: 0 };

/** `archive` is MHTML, which runs no scripts and loads nothing from the network. */
export async function printCopy(
  connection: Connection,
  archive: string,
  options: PrintOptions,
): Promise<Uint8Array> {
  const folder = await mkdtemp(join(tmpdir(), 'desktop-print-'));
  let targetId: string | undefined;
  try {
    const file = join(folder, 'page.mhtml');
    await writeFile(file, archive);
    const window = { newWindow: true, background: true, windowState: 'minimized' };
    const created = await connection.browser.send('Target.createTarget', {
      url: 'about:blank',
      ...window,
    });
    targetId = created.targetId;
    const printed = print(await connection.attachTo(created.targetId), file, options);
    return await withTimeout(printed, PRINT_TIMEOUT_MS, 'PRINT_FAILED: printing timed out');
  } finally {
    if (targetId) connection.browser.post('Target.closeTarget', { targetId });
    await rm(folder, { recursive: true, force: true });
  }
}

async function print(copy: ProtocolSession, file: string, options: PrintOptions) {
  const url = pathToFileURL(file).href;
  const loaded = new Promise((resolve) => {
    copy.on('Page.frameNavigated', ({ frame }) => {
      if (frame.url !== 'about:blank') copy.on('Page.loadEventFired', resolve);
    });
  });
  await copy.send('Page.enable');
  const { errorText } = await copy.send('Page.navigate', { url });
  if (errorText) throw new Error(`PRINT_FAILED: ${errorText}`);
  await loaded;

  const { printBackground = true, landscape, scale, pageSize = 'A4', margins } = options;
  const [paperWidth, paperHeight] = PAPER_INCHES[pageSize];
  const margin = MARGIN_INCHES[margins ?? 'default'];
  const { data } = await copy.send('Page.printToPDF', {
    ...{ printBackground, landscape, scale, paperWidth, paperHeight },
    ...{ marginTop: margin, marginRight: margin, marginBottom: margin, marginLeft: margin },
  });
  return Buffer.from(data, 'base64');
}
