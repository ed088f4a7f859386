import { callSource } from '@kivostrell/desktop-runtime';
import type { Bridge } from '@kivostrell/desktop-runtime/interface';
import { HELD_BACK } from '../../../contracts/review/trial-errors.ts';

/** Keeps what the page of a trial copy does with the browser's own functions inside that page. */
export const buildTrialGuards = (): Bridge => ({
  source: '',
  pageSource: callSource(installGuards, HELD_BACK),
});

function installGuards(refusal: string): void {
  // The session refuses these requests. Their error must say that the test is to blame.
  const { fetch } = window;
  window.fetch = (input, init) => {
    const method = init?.method ?? (input instanceof Request ? input.method : 'GET');
    const request = fetch(input, init);
    if (/^(?:get|head)$/i.test(method)) return request;
    return request.catch((error) => {
      throw error instanceof TypeError ? new TypeError(`Failed to fetch. ${refusal}`) : error;
    });
  };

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
}
