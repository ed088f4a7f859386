import type { FileFilter } from '../interface.ts';
import type { showMessageBox } from './message-box.ts';
import type { Texts } from './texts.ts';

export interface FolderEntry {
  name: string;
  isFolder: boolean;
  size: number;
  modifiedMs: number;
}

export interface FolderListing {
  path: string;
  entries: FolderEntry[];
  /** The standard folders for the sidebar; the same in every listing. */
  places: { name: keyof Texts; path: string }[];
  /** If the requested path is not a folder. It need not exist. */
  file?: { path: string; name: string; exists: boolean };
  error?: keyof Texts;
}

export interface FileDialogOptions {
  kind: 'file' | 'files' | 'folder' | 'save';
  title?: string;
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
  ask: typeof showMessageBox,
): Promise<string[]> {
  const { kind, separator } = options;
  const typingPauseMs = 1000;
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

  const dialog = add(document.body, 'dialog', 'dialog file-dialog');
  const title = {
    file: texts.openFile,
    files: texts.openFiles,
    folder: texts.chooseFolder,
    save: texts.saveFile,
  }[kind];
  dialog.ariaLabel = options.title ?? title;
  add(dialog, 'h1', 'headline', dialog.ariaLabel);
  const top = add(dialog, 'div', 'path');
  const up = add(top, 'button', 'button', '↑');
  up.title = texts.parentFolder;
  const pathField = add(top, 'input', 'field');
  pathField.ariaLabel = texts.folder;
  const places = add(dialog, 'nav', 'places');
  const list = add(dialog, 'div', 'files');
  list.setAttribute('role', 'listbox');
  list.tabIndex = 0;
  if (kind === 'files') list.ariaMultiSelectable = 'true';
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
  let search = { text: '', timeStamp: 0 };
  const focusedBefore = document.activeElement as HTMLElement | null;
  const pathOf = (name: string) => {
    const base = folder?.path ?? '';
    return base.endsWith(separator) ? base + name : base + separator + name;
  };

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
    pathField.value = folder.path;
    list.replaceChildren();
    for (const entry of folder.entries.filter(isWanted)) renderEntry(entry);
    const note = folder.error ?? (list.childElementCount ? undefined : 'emptyFolder');
    if (note) add(list, 'p', 'note', texts[note]);
    for (const place of places.children) {
      place.ariaCurrent = place.getAttribute('data-path') === folder.path ? 'true' : null;
    }
    if (folder.file) select(find(folder.file.name));
    updateAcceptButton();
  }

  function renderEntry({ name, isFolder, size, modifiedMs }: FolderEntry): void {
    const row = add(list, 'div', isFolder ? 'row folder' : 'row');
    row.setAttribute('role', 'option');
    row.dataset.name = name;
    row.ariaSelected = 'false';
    add(row, 'span', 'name', name);
    add(row, 'span', 'size', isFolder ? '' : sizeText(size));
    add(row, 'span', 'time', new Date(modifiedMs).toLocaleDateString());
    row.addEventListener('click', (event) => select(row, event.ctrlKey || event.metaKey));
    row.addEventListener('dblclick', () => (isFolder ? go(pathOf(name)) : choose()));
  }

  function sizeText(bytes: number): string {
    const step = Math.min(3, Math.floor(Math.log(Math.max(bytes, 1)) / Math.log(1000)));
    return `${(bytes / 1000 ** step).toFixed(step && bytes / 1000 ** step < 10 ? 1 : 0)} ${['B', 'kB', 'MB', 'GB'][step]}`;
  }

  const rows = () => [...list.querySelectorAll<HTMLElement>('.row')];
  const selected = () => rows().filter((row) => row.ariaSelected === 'true');
  const find = (name: string) => rows().find((row) => row.dataset.name === name);

  function select(row: HTMLElement | undefined, isAdded = false): void {
    if (!row) return;
    const keepsOthers = isAdded && kind === 'files';
    for (const other of rows()) if (!keepsOthers && other !== row) other.ariaSelected = 'false';
    row.ariaSelected = keepsOthers && row.ariaSelected === 'true' ? 'false' : 'true';
    row.scrollIntoView({ block: 'nearest' });
    if (isSave && !row.classList.contains('folder')) nameField.value = row.dataset.name ?? '';
    updateAcceptButton();
  }

  /**
   * Saving needs a name and opening needs a selection; the current folder is always a valid choice.
   */
  function updateAcceptButton(): void {
    const [first] = selected();
    accept.disabled = isSave ? !nameField.value.trim() : kind !== 'folder' && !first;
    const opensFolder = /^files?$/.test(kind) && first?.classList.contains('folder');
    accept.textContent = opensFolder ? texts.open : acceptLabel;
  }

  /** The path may be relative to the folder on show. */
  const read = (path: string) => readFolder(path, folder?.path ?? options.startPath);
  const go = async (path: string) => show(await read(path));

  function show(found: FolderListing): void {
    const left = folder?.path;
    folder = found;
    render();
    if (!selected().length) select(rows().find((row) => pathOf(row.dataset.name ?? '') === left));
    if (document.activeElement !== nameField) list.focus();
  }

  return new Promise((resolve) => {
    const end = (paths: string[]) => {
      dialog.close();
      dialog.remove();
      focusedBefore?.focus();
      resolve(paths);
    };
    /** Resolves the name like a shell does: it may name another folder, or be one. */
    const save = async () => {
      const found = await read(nameField.value.trim());
      if (!dialog.open) return;
      if (found.error) {
        await ask({ type: 'warning', message: texts[found.error], buttons: [texts.ok] });
      } else if (!found.file) {
        nameField.value = '';
        show(found);
      } else if (!found.file.exists || (await askToReplace(found.file.name))) {
        end([found.file.path]);
      }
    };
    dialog.addEventListener('accept', async () => {
      const chosen = selected();
      const [first] = chosen;
      const isFolder = first?.classList.contains('folder');
      if (kind === 'folder') {
        end([first ? pathOf(first.dataset.name ?? '') : (folder?.path ?? '')]);
      } else if (first && isFolder && (!isSave || document.activeElement === list)) {
        go(pathOf(first.dataset.name ?? ''));
      } else if (isSave) {
        if (isSaving) return;
        isSaving = true;
        await save().finally(() => {
          isSaving = false;
        });
      } else if (first) {
        end(chosen.map((row) => pathOf(row.dataset.name ?? '')));
      }
    });
    dialog.addEventListener('cancel', (event) => {
      event.preventDefault();
      end([]);
    });
    cancel.addEventListener('click', () => end([]));
    dialog.showModal();
    go(options.startPath).then(() => {
      for (const { name, path } of folder?.places ?? []) {
        const place = add(places, 'button', 'place', texts[name]);
        place.dataset.path = path;
        place.addEventListener('click', () => go(path));
      }
      render();
      if (isSave) nameField.focus();
      // Select the name without its extension.
      nameField.setSelectionRange(0, nameField.value.replace(/\.[^.]*$/, '').length);
    });
    accept.addEventListener('click', choose);
    up.addEventListener('click', goUp);
    filterField.addEventListener('change', render);
    nameField.addEventListener('input', updateAcceptButton);
    pathField.addEventListener('keydown', async (event) => {
      if (event.key !== 'Enter') return;
      await go(pathField.value);
      // The whole path of a file was typed.
      if (!folder?.file) return;
      if (isSave) nameField.value = folder.file.name;
      else if (find(folder.file.name)) choose();
      updateAcceptButton();
    });
    nameField.addEventListener('keydown', (event) => {
      if (event.key !== 'Enter') return;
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
    const { button } = await ask({
      type: 'warning',
      message: texts.askToReplace.replace('%', () => name),
      buttons: [texts.cancel, texts.replace],
      cancelButton: 0,
    });
    return button === 1;
  }

  function handleListKey(event: KeyboardEvent): void {
    const all = rows();
    const at = all.indexOf(selected().at(-1) as HTMLElement);
    const last = all.length - 1;
    const steps: Record<string, number> = {
      ArrowDown: Math.min(at + 1, last),
      ArrowUp: Math.max(at - 1, 0),
      Home: 0,
      End: last,
    };
    if (event.key in steps) select(all[steps[event.key] as number], event.shiftKey);
    else if (event.key === 'Enter' && kind === 'folder' && selected()[0]) {
      go(pathOf(selected()[0]?.dataset.name ?? ''));
    } else if (event.key === 'Enter') choose();
    else if (event.key === 'Backspace') goUp();
    else if (event.key === 'h' && event.ctrlKey) {
      showsHidden = !showsHidden;
      render();
    } else if (/^a$/i.test(event.key) && (event.ctrlKey || event.metaKey)) {
      // Otherwise the browser would select the dialog's texts.
      if (kind === 'files')
        for (const row of all) row.ariaSelected = String(!row.classList.contains('folder'));
      updateAcceptButton();
    } else if (event.key.length === 1 && !event.ctrlKey) {
      select(findTyped(event, all, at));
    } else return;
    event.preventDefault();
  }

  /** Letters in quick succession spell the start of a name; a repeated one steps through names. */
  function findTyped({ key, timeStamp }: KeyboardEvent, all: HTMLElement[], at: number) {
    const letter = key.toLowerCase();
    const begun = timeStamp - search.timeStamp < typingPauseMs ? search.text : '';
    search = { text: begun + letter, timeStamp };
    const findFrom = (start: number, text: string) =>
      [...all.slice(start), ...all].find((row) => row.dataset.name?.toLowerCase().startsWith(text));
    const isOneLetter = search.text === letter.repeat(search.text.length);
    return (
      (begun && findFrom(Math.max(at, 0), search.text)) ||
      (isOneLetter ? findFrom(at + 1, letter) : undefined)
    );
  }
}
