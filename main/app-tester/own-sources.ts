// The files of an app under test: they tell where a defect lies.
import { readFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { listAppFiles } from '../../contracts/package/read-app-folder.ts';
import { isOwnScript } from '../../contracts/review/with-scripts.ts';
import type { Control } from '../journeys/page/controls.ts';

/** What is never closed lasts until the end of the page, as in a browser. */
const codeOrTag = /<(script|style)(?=[\s/>]).*?(?:<\/\1>|$)|<[^>]*(?:>|$)/gis;

export class OwnSources {
  readonly #files: { name: string; text: string }[];
  /** The words that stand in the pages themselves. */
  readonly pageText: string;

  constructor(folder: string) {
    this.#files = listAppFiles(folder)
      .filter((path) => path.endsWith('.html') || isOwnScript(path))
      .map((path) => ({ name: path, text: readFileSync(join(folder, path), 'utf8') }));
    this.pageText = this.#files
      .filter(({ name }) => name.endsWith('.html'))
      .map(({ text }) => text.replace(codeOrTag, ' '))
      .join('\n');
  }

  /** The first place with one of these texts, such as `app.js:12`. */
  find(...texts: (string | undefined)[]): string | undefined {
    for (const text of texts) {
      if (!text || text.length < 2) continue;
      for (const file of this.#files) {
        const at = file.text.indexOf(text);
        if (at >= 0) return `${file.name}:${lineAt(file.text, at)}`;
      }
    }
    return undefined;
  }

  /** Whether the text stands there as a whole: "Clear" is no part of "Clear all". */
  hasPhrase(text: string): boolean {
    const words = text.split(/\s+/).map((word) => RegExp.escape(word));
    const phrase = new RegExp(
      `(?<![\\p{L}\\p{N}]\\s?)${words.join('\\s+')}(?!\\s?[\\p{L}\\p{N}])`,
      'u',
    );
    return text !== '' && this.#files.some((file) => phrase.test(file.text));
  }

  /** The served page has other line numbers than the file, so its lines are found by their text. */
  placeOf({ url, line, source }: { url: string; line: number; source: string }): string {
    const { pathname } = new URL(url);
    const script = this.#files.find(
      ({ name }) => name.endsWith('js') && pathname.endsWith(`/${name}`),
    );
    return script ? `${script.name}:${line}` : (this.find(source) ?? basename(pathname));
  }

  /** Where a button or form gets its behaviour: its id in a script, else its markup. */
  placeOfControl({ names, label }: Pick<Control, 'names' | 'label'>): string | undefined {
    const scripts = this.#files.filter(({ name }) => !name.endsWith('.html'));
    for (const id of names) {
      const use = new RegExp(
        `['"\`#]${RegExp.escape(id)}['"\`]\\)?\\??\\.(?:on|addEventListener)|['"\`#]${RegExp.escape(id)}['"\`]`,
      );
      for (const { name, text } of scripts) {
        const at = text.search(use);
        if (at >= 0) return `${name}:${lineAt(text, at)}`;
      }
    }
    return this.find(...names.map((id) => `id="${id}"`), `>${label}<`, label);
  }
}

const lineAt = (text: string, at: number) => text.slice(0, at).split('\n').length;
