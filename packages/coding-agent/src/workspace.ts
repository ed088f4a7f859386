// The agent's confinement. Nobody is asked during a run, so every path passes through here.
import { basename, dirname, join, relative, resolve, sep } from 'node:path';
import { isReallyWithin, resolveRealPath } from '@kivostrell/node-kit/path-containment';
import { expandHome } from '@kivostrell/node-kit/user-folders';

export class Workspace {
  readonly root: string;
  /** Folders outside the workspace that may be read. */
  readonly extraFolders: string[];
  /** Until the agent has called `BeginChanges`, nothing here can be changed. */
  isClosed = false;
  /** Holds the guides. */
  readonly #programRoot: string;

  constructor(root: string, additionalDirectories: string[] = [], programRoot = root) {
    this.root = resolveRealPath(resolve(root));
    this.#programRoot = programRoot;
    this.extraFolders = additionalDirectories
      .map((folder) => resolve(root, folder))
      .filter((folder) => !isReallyWithin(this.root, folder));
  }

  /** The absolute path, if it may be read. */
  readable(path: string): string {
    const absolute = this.#resolve(path);
    if ([this.root, ...this.extraFolders].some((folder) => isReallyWithin(folder, absolute))) {
      return absolute;
    }
    throw new Error(`Refused: ${path} is outside the workspace.`);
  }

  /** Whether it is a file of the user's that has nothing to do with the app. */
  isPrivate(path: string): boolean {
    return ![this.root, this.#programRoot].some((root) =>
      isReallyWithin(root, this.#resolve(path)),
    );
  }

  /** The absolute path, if it may be created, changed or removed. */
  writable(path: string): string {
    if (this.isClosed) {
      throw new Error(
        'Refused: the files are closed. If the user wants the app changed now, call BeginChanges first. If not, just answer.',
      );
    }
    const absolute = this.#resolve(path);
    // The parent counts too: replacing or removing a link changes the folder that holds it.
    for (const place of [absolute, dirname(absolute)]) {
      if (!isReallyWithin(this.root, place)) {
        throw new Error(`Refused: ${path} is not a path inside the workspace.`);
      }
    }
    const named = join(resolveRealPath(dirname(absolute)), basename(absolute));
    if ([named, resolveRealPath(absolute)].some((place) => this.#isHidden(place))) {
      // `.git` and the workspace lock steer commands that run later, outside this confinement.
      throw new Error(`Refused: ${path} is or lies in an entry whose name starts with a dot.`);
    }
    return absolute;
  }

  #isHidden(realPath: string): boolean {
    return relative(this.root, realPath)
      .split(sep)
      .some((name) => name.startsWith('.'));
  }

  #resolve(path: string): string {
    return resolve(this.root, expandHome(path));
  }
}
