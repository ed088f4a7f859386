import { homedir } from 'node:os';
import { basename, dirname, resolve, sep } from 'node:path';
import type { Compositor } from '../compositor/compositor.ts';
import type {
  DialogRequest,
  Dialogs,
  FileFilter,
  MessageBoxAnswer,
  MessageBoxOptions,
  OpenDialogOptions,
  Remove,
  SaveDialogOptions,
} from '../interface.ts';
import type { TypingWatch } from '../typing-watch.ts';
import type { Window } from '../window.ts';
import type { NativeSurfaces } from './native-surfaces.ts';
import type { WaitingDialogs } from './waiting-dialogs.ts';

interface ChooseOptions extends DialogRequest {
  kind: 'file' | 'files' | 'folder' | 'save';
  title?: string;
  source?: string | undefined;
  acceptLabel?: string;
  defaultPath?: string;
  filters?: readonly FileFilter[];
}

type Ask = Parameters<Compositor['askUser']>;

export class DesktopDialogs implements Dialogs {
  #surfaces: NativeSurfaces;
  #findWindow: () => Window;
  #typing: TypingWatch;
  #waiting: WaitingDialogs;
  #lastFolder = homedir();

  constructor(
    surfaces: NativeSurfaces,
    findWindow: () => Window,
    typing: TypingWatch,
    waiting: WaitingDialogs,
  ) {
    this.#surfaces = surfaces;
    this.#findWindow = findWindow;
    this.#typing = typing;
    this.#waiting = waiting;
  }

  async message(
    { askedBy, ...options }: MessageBoxOptions,
    over?: Window,
    signal?: AbortSignal,
  ): Promise<MessageBoxAnswer> {
    const cancelled = options.cancelButton ?? (options.buttons?.length ?? 1) - 1;
    const unanswered = { button: cancelled, isChecked: false, isUnanswered: true };
    if (signal?.aborted) return unanswered;
    let isClosed = false;
    const answer = await this.#surfaces.show('message-box', options, async () => {
      const given = await this.#ask<'message-box'>(
        { askedBy },
        over,
        (request, isAsked) => ({ do: 'message-box', request, options, isAsked }),
        signal,
      );
      isClosed = given === undefined || signal?.aborted === true;
      return given ?? { button: cancelled };
    });
    return isClosed ? unanswered : { button: answer.button, isChecked: answer.isChecked ?? false };
  }

  async open({ askedBy, ...options }: OpenDialogOptions, over?: Window): Promise<string[]> {
    return this.#surfaces.show('open-dialog', options, () =>
      this.#chooseFiles({ kind: 'file', ...options, askedBy }, over),
    );
  }

  async save(
    { askedBy, ...options }: SaveDialogOptions,
    over?: Window,
  ): Promise<string | undefined> {
    const path = await this.#surfaces.show('save-dialog', options, async () => {
      const [chosen] = await this.#chooseFiles({ ...options, askedBy, kind: 'save' }, over);
      return chosen ?? null;
    });
    return path ?? undefined;
  }

  /** For a dialog that a page shows by itself: `enter` gives it the keyboard. */
  wait(enter: () => void): Remove {
    return this.#waiting.add(enter);
  }

  async #chooseFiles(
    { kind, title, source, acceptLabel, defaultPath = '', filters = [], askedBy }: ChooseOptions,
    over?: Window,
  ): Promise<string[]> {
    const isSave = kind === 'save';
    const startPath = isSave
      ? dirname(resolve(this.#lastFolder, defaultPath || 'file'))
      : resolve(this.#lastFolder, defaultPath);
    const name = isSave ? basename(defaultPath) : '';
    const texts = { title, source, acceptLabel };
    const options = { kind, ...texts, filters, startPath, name, separator: sep };
    const answer = await this.#ask<'file-dialog'>({ askedBy }, over, (request, isAsked) => ({
      do: 'file-dialog',
      request,
      options,
      isAsked,
    }));
    const paths = answer?.paths ?? [];
    if (paths[0]) this.#lastFolder = dirname(paths[0]);
    return paths;
  }

  async #ask<T extends 'message-box' | 'file-dialog'>(
    { askedBy }: DialogRequest,
    over: Window | undefined,
    make: (request: number, isAsked: boolean) => ReturnType<Ask[0]>,
    signal?: AbortSignal,
  ) {
    const window = over ?? this.#findWindow();
    const isAsked = this.#typing.takeAct(askedBy);
    let stopWaiting = () => {};
    const answer = await window.compositor.askUser<T>((request) => {
      if (!isAsked) stopWaiting = this.#waiting.addIn(window, request);
      return make(request, isAsked);
    }, signal);
    stopWaiting();
    // The answer is an act too, which the page may answer by the next dialog.
    if (answer && askedBy) this.#typing.noteAct(askedBy);
    return answer;
  }
}
