import { homedir } from 'node:os';
import { basename, dirname, resolve, sep } from 'node:path';
import type {
  Dialogs,
  FileFilter,
  MessageBoxAnswer,
  MessageBoxOptions,
  OpenDialogOptions,
  SaveDialogOptions,
  Typing,
} from '../interface.ts';
import type { Window } from '../window.ts';
import type { NativeSurfaces } from './native-surfaces.ts';

interface ChooseOptions {
  kind: 'file' | 'files' | 'folder' | 'save';
  title?: string;
  acceptLabel?: string;
  defaultPath?: string;
  filters?: readonly FileFilter[];
}

export class DesktopDialogs implements Dialogs {
  #surfaces: NativeSurfaces;
  #findWindow: () => Window;
  #typing: Typing;
  #lastFolder = homedir();

  constructor(surfaces: NativeSurfaces, findWindow: () => Window, typing: Typing) {
    this.#surfaces = surfaces;
    this.#findWindow = findWindow;
    this.#typing = typing;
  }

  async message(
    options: MessageBoxOptions,
    over?: Window,
    signal?: AbortSignal,
  ): Promise<MessageBoxAnswer> {
    const window = over ?? this.#findWindow();
    const cancelled = options.cancelButton ?? (options.buttons?.length ?? 1) - 1;
    const unanswered = { button: cancelled, isChecked: false, isUnanswered: true };
    if (signal?.aborted) return unanswered;
    let isClosed = false;
    const answer = await this.#surfaces.show('message-box', options, async () => {
      await this.#typing.pause();
      const ask = (request: number) => ({ do: 'message-box', request, options }) as const;
      const given = signal?.aborted
        ? undefined
        : await window.compositor.askUser<'message-box'>(ask, signal);
      isClosed = given === undefined || signal?.aborted === true;
      return given ?? { button: cancelled };
    });
    return isClosed ? unanswered : { button: answer.button, isChecked: answer.isChecked ?? false };
  }

  async open(options: OpenDialogOptions, over?: Window): Promise<string[]> {
    return this.#surfaces.show('open-dialog', options, () =>
      this.#chooseFiles({ kind: 'file', ...options }, over),
    );
  }

  async save(options: SaveDialogOptions, over?: Window): Promise<string | undefined> {
    const path = await this.#surfaces.show('save-dialog', options, async () => {
      const [chosen] = await this.#chooseFiles({ ...options, kind: 'save' }, over);
      return chosen ?? null;
    });
    return path ?? undefined;
  }

  async #chooseFiles(
    { kind, title, acceptLabel, defaultPath = '', filters = [] }: ChooseOptions,
    over?: Window,
  ): Promise<string[]> {
    const window = over ?? this.#findWindow();
    const isSave = kind === 'save';
    const startPath = isSave
      ? dirname(resolve(this.#lastFolder, defaultPath || 'file'))
      : resolve(this.#lastFolder, defaultPath);
    const name = isSave ? basename(defaultPath) : '';
    const answer = await window.compositor.askUser<'file-dialog'>((request) => ({
      do: 'file-dialog',
      request,
      options: { kind, title, acceptLabel, filters, startPath, name, separator: sep },
    }));
    const paths = answer?.paths ?? [];
    if (paths[0]) this.#lastFolder = dirname(paths[0]);
    return paths;
  }
}
