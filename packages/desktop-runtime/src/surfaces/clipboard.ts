import type { Clipboard } from '../interface.ts';
import type { Window } from '../window.ts';

/** Accesses the system clipboard through a window's compositor page. */
export class DesktopClipboard implements Clipboard {
  #findWindow: () => Window;

  constructor(findWindow: () => Window) {
    this.#findWindow = findWindow;
  }

  readText(): Promise<string> {
    return this.#run('navigator.clipboard.readText()');
  }

  async writeText(text: string, html?: string): Promise<void> {
    const formats = JSON.stringify({ 'text/plain': text, 'text/html': html });
    await this.#run(
      html
        ? `navigator.clipboard.write([new ClipboardItem(${formats})])`
        : `navigator.clipboard.writeText(${JSON.stringify(text)})`,
    );
  }

  async readImage(): Promise<Uint8Array | undefined> {
    const data = await this.#run<string | null>(`navigator.clipboard.read().then(async (items) => {
      const item = items.find(({ types }) => types.includes('image/png'));
      return item ? new Uint8Array(await (await item.getType('image/png')).arrayBuffer()).toBase64() : null;
    })`);
    return data === null ? undefined : Buffer.from(data, 'base64');
  }

  async writeImage(png: Uint8Array): Promise<void> {
    const data = JSON.stringify(Buffer.from(png).toString('base64'));
    await this.#run(`navigator.clipboard.write([new ClipboardItem({
      'image/png': new Blob([Uint8Array.fromBase64(${data})], { type: 'image/png' }),
    })])`);
  }

  async #run<T>(expression: string): Promise<T> {
    return this.#findWindow().runFocused<T>(expression);
  }
}
