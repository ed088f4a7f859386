import type {
  Dialogs,
  MessageBoxAnswer,
  MessageBoxOptions,
  OpenDialogOptions,
  SaveDialogOptions,
} from '../interface.ts';
import type { Window } from '../window.ts';
import type { NativeSurfaces } from './native-surfaces.ts';

export class DesktopDialogs implements Dialogs {
  #surfaces: NativeSurfaces;
  #findWindow: () => Window | undefined;

  constructor(surfaces: NativeSurfaces, findWindow: () => Window | undefined) {
    this.#surfaces = surfaces;
    this.#findWindow = findWindow;
  }

  async message(options: MessageBoxOptions, over?: Window): Promise<MessageBoxAnswer> {
    const window = over ?? this.#findWindow();
    const cancelled = options.cancelButton ?? (options.buttons?.length ?? 1) - 1;
    const answer = await this.#surfaces.show('message-box', options, async () => {
      const given = await window?.compositor.askPerson<'message-box'>((request) => ({
        do: 'message-box',
        request,
        options,
      }));
      return given ?? { button: cancelled };
    });
    return { button: answer.button, isChecked: answer.isChecked ?? false };
  }

  async open(options: OpenDialogOptions, _over?: Window): Promise<string[]> {
    return this.#surfaces.show('open-dialog', options, () => []);
  }

  async save(options: SaveDialogOptions, _over?: Window): Promise<string | undefined> {
    return (await this.#surfaces.show('save-dialog', options, () => null)) ?? undefined;
  }
}
