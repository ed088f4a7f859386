import type { Params, ProtocolSession } from './browser/protocol.ts';
import type { Dialogs, FileFilter, OpenDialogOptions, Page } from './interface.ts';
import type { TypingWatch } from './typing-watch.ts';

interface Chooser {
  open(options: OpenDialogOptions): Promise<string[]>;
  /** Whether the user has clicked for it. */
  isAsked(): boolean;
}

/** Shows our file dialog, instead of the browser's, for a click on `<input type="file">`. */
export function serveFileInputs(
  protocol: ProtocolSession,
  { dialogs, typing }: { dialogs: Dialogs; typing: TypingWatch },
  page: Page,
  areSuppressed: () => boolean,
): void {
  protocol.on('Page.fileChooserOpened', ({ backendNodeId }) => {
    if (backendNodeId === undefined) return;
    const chooser: Chooser = {
      open: (options) => dialogs.open({ ...options, askedBy: page }),
      isAsked: () => typing.takeAct(page),
    };
    fillInput(protocol, backendNodeId, areSuppressed() ? undefined : chooser).catch((error) =>
      console.warn('[desktop-runtime] a file input could not be filled:', error),
    );
  });
  intercept(protocol, true);
}

const intercept = (protocol: ProtocolSession, enabled: boolean) =>
  protocol.post('Page.setInterceptFileChooserDialog', { enabled });

/** Without `chooser` the page learns that the user has cancelled. */
async function fillInput(protocol: ProtocolSession, backendNodeId: number, chooser?: Chooser) {
  // The handle keeps an input that is not in the document alive while the dialog is open.
  const { objectId } = (await protocol.send('DOM.resolveNode', { backendNodeId })).object;
  const evaluate = (expression: string): Promise<Params> =>
    protocol.send('Runtime.callFunctionOn', {
      objectId,
      functionDeclaration: `function () { return ${expression} }`,
      returnByValue: true,
      userGesture: true,
    });
  try {
    const { result } = await evaluate('[this.accept, this.multiple, this.webkitdirectory]');
    const [accept, isMultiple, isFolder] = result.value;
    if (isFolder && chooser?.isAsked()) {
      // The browser ignores a folder that is set from outside, so only its own dialog will do. That takes
      // the keyboard.
      intercept(protocol, false);
      await evaluate('this.showPicker()').finally(() => intercept(protocol, true));
      return;
    }
    const kind = isMultiple ? 'files' : 'file';
    const filters = toFilters(String(accept));
    const files = isFolder ? [] : ((await chooser?.open({ kind, filters })) ?? []);
    if (files.length > 0) await protocol.send('DOM.setFileInputFiles', { objectId, files });
    else await evaluate("this.dispatchEvent(new Event('cancel', { bubbles: true }))");
  } finally {
    protocol.post('Runtime.releaseObject', { objectId });
  }
}

/** Filters know only extensions, so a list with a media type in it shows every file. */
function toFilters(accept: string): FileFilter[] {
  const entries = accept.split(',').map((entry) => entry.trim());
  if (!entries.every((entry) => entry.startsWith('.'))) return [];
  return [
    { name: `*${entries.join(', *')}`, extensions: entries.map((entry) => entry.slice(1)) },
    { name: '*', extensions: ['*'] },
  ];
}
