import type { Bridge } from '@kivostrell/desktop-runtime/interface';

/** Keeps what the page of a trial copy does with the browser's own functions inside that page. */
export const buildTrialGuards = (): Bridge => ({ source: '', pageSource: `(${installGuards})()` });

function installGuards(): void {
  let clipboardText = '';
  const clipboard = {
    readText: async () => clipboardText,
    writeText: async (text: unknown) => {
      clipboardText = String(text);
    },
    read: async () => [],
    write: async () => {},
  };
  Object.assign(navigator.clipboard ?? {}, clipboard);

  const { execCommand } = document;
  Document.prototype.execCommand = function (this: Document, command, ...rest) {
    if (!/^(?:copy|cut|paste)$/i.test(command))
      return Reflect.apply(execCommand, this, [command, ...rest]);
    if (/^paste$/i.test(command)) return false;
    const field = this.activeElement as HTMLTextAreaElement | null;
    const { selectionStart, selectionEnd, value = '' } = field ?? {};
    clipboardText =
      typeof selectionStart === 'number'
        ? value.slice(selectionStart, selectionEnd ?? undefined)
        : String(this.getSelection());
    return !/^cut$/i.test(command) || Reflect.apply(execCommand, this, ['delete']);
  };

  window.print = () => {};
  // A worker's requests could not be held back. It waits as it would for a slow installation.
  if ('serviceWorker' in navigator) navigator.serviceWorker.register = () => new Promise(() => {});
}
