import type { FileFilter, MessageBoxOptions } from '../interface.ts';
import type { DialogPlace } from './dialog-places.ts';
import type { createFileList, FolderEntry } from './file-list.ts';
import type { Texts } from './texts.ts';

export interface FolderListing {
  path: string;
  entries: FolderEntry[];
  /** The standard folders for the sidebar; the same in every listing. */
  places: { name: keyof Texts; label?: string; path: string }[];
  /** If the requested path is not a folder. It need not exist. */
  file?: { path: string; name: string; exists: boolean };
  error?: keyof Texts;
}

export interface FileDialogOptions {
  kind: 'file' | 'files' | 'folder' | 'save';
  title?: string;
  source?: string | undefined;
  acceptLabel?: string;
  filters: readonly FileFilter[];
  /** A folder or a file. */
  startPath: string;
  /** The suggested file name when saving. */
  name: string;
  separator: string;
}

/**
 * Shows the file chooser and returns absolute paths, none when cancelled. Runs in the compositor.
 */
export function showFileDialog(
  options: FileDialogOptions,
  texts: Texts,
  readFolder: (path: string, base: string) => Promise<FolderListing>,
  parts: {
    createFileList: typeof createFileList;
    /** Asks in a message box, and returns the button. */
    ask(box: MessageBoxOptions & { buttons: string[] }): Promise<number>;
  },
  place: DialogPlace,
): Promise<string[]> {
  const { kind, separator } = options;
  const isSave = kind === 'save';
  const add = <K extends keyof HTMLElementTagNameMap>(
    parent: Element,
    tag: K,
    className = '',
    text = '',
  ): HTMLElementTagNameMap[K] => {
    const made = document.createElement(tag);
    if (className) made.className = className;
    made.textContent = text;
    parent.append(made);
    return made;
  };

  const dialog = document.createElement('dialog');
  dialog.className = 'dialog file-dialog';
  const takeFocus = () => (isSave ? nameField : list).focus();
  const title = {
    file: texts.openFile,
    files: texts.openFiles,
    folder: texts.chooseFolder,
    save: texts.saveFile,
  }[kind];
  dialog.ariaLabel = [options.source, options.title ?? title].filter(Boolean).join(': ');
  add(dialog, 'h1', 'headline', dialog.ariaLabel);
  const top = add(dialog, 'div', 'path');
  const up = add(top, 'button', 'button', '↑');
  up.title = up.ariaLabel = texts.parentFolder;
  const pathField = add(top, 'input', 'field');
  pathField.ariaLabel = texts.folder;
  const places = add(dialog, 'nav', 'places');
  const list = add(dialog, 'div', 'files');
  const footer = add(dialog, 'footer', 'dialog-end');
  const nameField = add(footer, 'input', 'field');
  nameField.ariaLabel = texts.fileName;
  nameField.value = options.name;
  nameField.hidden = !isSave;
  const filterField = add(footer, 'select', 'field');
  filterField.ariaLabel = texts.fileType;
  // Callers name their filters in English; the two usual names are translated.
  const filterLabels = new Map([
    ['All Files', texts.allFiles],
    ['Allowed Files', texts.allowedFiles],
  ]);
  for (const { name } of options.filters) {
    add(filterField, 'option', '', filterLabels.get(name) ?? name);
  }
  filterField.hidden = options.filters.length < 2 || kind === 'folder';
  const cancel = add(footer, 'button', 'button', texts.cancel);
  const acceptLabel = options.acceptLabel ?? (isSave ? texts.save : texts.open);
  const accept = add(footer, 'button', 'button default', acceptLabel);

  let folder: FolderListing | undefined;
  let showsHidden = false;
  let isSaving = false;
  const pathOf = (name: string) => {
    const base = folder?.path ?? '';
    return base.endsWith(separator) ? base + name : base + separator + name;
  };

  const entries = parts.createFileList(
    list,
    kind === 'files',
    () => {
      const [first] = entries.selected();
      if (isSave && first && !first.isFolder) nameField.value = first.name;
      updateAcceptButton();
    },
    ({ name, isFolder }) => (isFolder ? go(pathOf(name)) : choose()),
  );

  const isWanted = ({ name, isFolder }: FolderEntry) => {
    if (name.startsWith('.') && !showsHidden) return false;
    if (isFolder) return true;
    if (kind === 'folder') return false;
    const { extensions } = options.filters[filterField.selectedIndex] ?? { extensions: ['*'] };
    const lowerName = name.toLowerCase();
    return extensions.some((one) => one === '*' || lowerName.endsWith(`.${one.toLowerCase()}`));
  };

  function render(): void {
    if (!folder) return;
    const { path, file } = folder;
    pathField.value = list.ariaLabel = path;
    entries.show(folder.entries.filter(isWanted));
    const note = folder.error ?? (list.childElementCount ? undefined : 'emptyFolder');
    if (note) add(list, 'p', 'note', texts[note]);
    for (const place of places.children) {
      place.ariaCurrent = place.getAttribute('data-path') === path ? 'true' : null;
    }
    if (file) entries.select(({ name }) => name === file.name);
    updateAcceptButton();
  }

  /**
   * Saving needs a name and opening needs a selection; the current folder is always a valid choice.
   */
  function updateAcceptButton(): void {
    const [first] = entries.selected();
    accept.disabled = isSave ? !nameField.value.trim() : kind !== 'folder' && !first;
    const opensFolder = /^files?$/.test(kind) && first?.isFolder;
    accept.textContent = opensFolder ? texts.open : acceptLabel;
  }

  /** The path may be relative to the folder on show. */
  const read = (path: string) => readFolder(path, folder?.path ?? options.startPath);
  let reading: Promise<void> | undefined;
  const go = (path: string): Promise<void> => {
    const latest = read(path).then((found) => {
      // The user may have gone on from a slow folder.
      if (reading === latest) show(found);
    });
    reading = latest;
    return latest;
  };

  function show(found: FolderListing): void {
    const left = folder?.path;
    folder = found;
    render();
    if (!entries.selected().length) entries.select(({ name }) => pathOf(name) === left);
    if (dialog.contains(document.activeElement) && document.activeElement !== nameField)
      list.focus();
  }

  return new Promise((resolve) => {
    const end = (paths: string[]) => {
      place.close(dialog);
      resolve(paths);
    };
    /** Resolves the name like a shell does: it may name another folder, or be one. */
    const save = async () => {
      const found = await read(nameField.value.trim());
      if (!dialog.open) return;
      if (found.error) {
        await parts.ask({ type: 'warning', message: texts[found.error], buttons: [texts.ok] });
      } else if (!found.file) {
        nameField.value = '';
        show(found);
      } else if (!found.file.exists || (await askToReplace(found.file.name))) {
        end([found.file.path]);
      }
    };
    dialog.addEventListener('accept', async () => {
      // Until then, the list and its path are those of the folder that the user has left.
      await reading;
      if (!dialog.open) return;
      const chosen = entries.selected();
      const [first] = chosen;
      if (kind === 'folder') {
        end([first ? pathOf(first.name) : (folder?.path ?? '')]);
      } else if (first?.isFolder && (!isSave || document.activeElement === list)) {
        go(pathOf(first.name));
      } else if (isSave) {
        if (isSaving) return;
        isSaving = true;
        await save().finally(() => {
          isSaving = false;
        });
      } else if (first) {
        end(chosen.map(({ name }) => pathOf(name)));
      }
    });
    dialog.addEventListener('cancel', (event) => {
      event.preventDefault();
      end([]);
    });
    cancel.addEventListener('click', () => end([]));
    place.open(dialog, takeFocus);
    go(options.startPath).then(() => {
      for (const { name, label, path } of folder?.places ?? []) {
        const button = add(places, 'button', 'place', label ?? texts[name]);
        button.dataset.path = path;
        button.addEventListener('click', () => go(path));
      }
      render();
      // Select the name without its extension.
      nameField.setSelectionRange(0, nameField.value.replace(/\.[^.]*$/, '').length);
    });
    accept.addEventListener('click', choose);
    up.addEventListener('click', goUp);
    filterField.addEventListener('change', render);
    nameField.addEventListener('input', updateAcceptButton);
    pathField.addEventListener('keydown', async (event) => {
      if (event.key !== 'Enter' || event.isComposing) return;
      await go(pathField.value);
      // The whole path of a file was typed.
      if (!folder?.file) return;
      if (isSave) nameField.value = folder.file.name;
      else if (entries.selected()[0]?.name === folder.file.name) choose();
      updateAcceptButton();
    });
    nameField.addEventListener('keydown', (event) => {
      if (event.key !== 'Enter' || event.isComposing) return;
      // Otherwise the same key press would confirm the overwrite prompt.
      event.preventDefault();
      choose();
    });
    list.addEventListener('keydown', handleListKey);
  });

  function choose(): void {
    dialog.dispatchEvent(new Event('accept'));
  }

  function goUp(): void {
    if (!folder) return;
    const cut = folder.path.lastIndexOf(separator, folder.path.length - 2);
    go(folder.path.slice(0, Math.max(cut, 0)) || folder.path.slice(0, cut + 1) || separator);
  }

  async function askToReplace(name: string): Promise<boolean> {
    const button = await parts.ask({
      type: 'warning',
      message: texts.askToReplace.replace('%', () => name),
      buttons: [texts.cancel, texts.replace],
      cancelButton: 0,
    });
    return button === 1;
  }

  function handleListKey(event: KeyboardEvent): void {
    const [first] = entries.selected();
    if (event.key === 'Enter' && kind === 'folder' && first) go(pathOf(first.name));
    else if (event.key === 'Enter') choose();
    else if (event.key === 'Backspace') goUp();
    else if (event.keyCode === 72 && event.ctrlKey) {
      // 72 is H, also in layouts without Latin letters.
      showsHidden = !showsHidden;
      render();
    } else if (!entries.handleKey(event)) return;
    // Otherwise Ctrl+A, for example, would select the dialog's texts.
    event.preventDefault();
  }
}
