// Resolves the model's paths to a file of an app or to a location outside it.
import { existsSync, readdirSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, isAbsolute, join, relative, resolve, sep } from 'node:path';
import { isReallyWithin, isWithin } from '@kivostrell/node-kit/path-containment';
import { findUserFolder } from '@kivostrell/node-kit/user-folders';
import { holdsMail, isFromOthers } from '../files/from-others.ts';
import type { TextSource } from '../interface.ts';
import { canHoldOrder } from '../run/recall-conversation.ts';
import { withoutWrappers } from './command-kinds.ts';
import { isOnline } from './outgoing.ts';
import { filesIn, homePathsIn } from './outside-files.ts';
import { scanCommands } from './shell-parser.ts';
import type { ToolRun } from './tool.ts';

export interface Place {
  absolutePath: string;
  /** Set for a file of an app; only such files can be written. */
  app?: { appId: string; relativePath: string; appDir: string };
}

/** The app id used for the main chat, which is not an app. */
export const mainChatId = 'main-chat';

export async function locate(path: string, run: ToolRun): Promise<Place> {
  const { appId, appDir, workspaceDir } = run.request;
  const asked = path.trim().replace(/^~(?=$|[/\\])/, homedir());

  // The agent addresses an app's folder as `apps/<app id>`.
  const named = /^(?:\.[/\\])?apps[/\\]([^/\\]+)(?:[/\\](.*))?$/.exec(asked);
  if (named?.[1] === appId) return inApp(appDir, appId, named[2] ?? '');
  if (named?.[1] && appId === mainChatId) {
    const container = await run.host.appDataProvider?.resolveAppDir(named[1]);
    if (container) return inApp(join(container, 'branch'), named[1], named[2] ?? '');
  }

  const absolutePath = resolve(appDir, asked);
  if (isWithin(appDir, absolutePath)) {
    const inWorkspace = resolve(workspaceDir, asked);
    const isNamed = !isAbsolute(asked) && absolutePath !== resolve(appDir);
    // Skills, patterns and guides are named by their path in the workspace.
    if (isNamed && !existsSync(absolutePath) && existsSync(inWorkspace)) {
      return { absolutePath: inWorkspace };
    }
    return inApp(appDir, appId, relative(appDir, absolutePath));
  }
  return { absolutePath };
}

function inApp(appDir: string, appId: string, path: string): Place {
  const absolutePath = resolve(appDir, path);
  if (!isWithin(appDir, absolutePath)) return { absolutePath };
  const relativePath = relative(appDir, absolutePath).split(sep).join('/');
  return { absolutePath, app: { appId, relativePath, appDir } };
}

/**
 * Whose text a file holds. The agent's own folders and the program's guides hold nobody else's, apart from what
 * another conversation has made of such a text.
 */
export function sourceOf({ absolutePath, app }: Place, run: ToolRun): TextSource | undefined {
  const { appDir, workspaceDir } = run.request;
  const uploads = [appDir, workspaceDir].map((dir) => join(dir, 'uploads'));
  if (uploads.some((dir) => isWithin(dir, absolutePath))) return 'outside';
  if (app && run.host.appDataProvider?.isFromOthers?.(app.appId)) return 'outside';
  if (run.mayHoldOthersText(absolutePath)) return 'outside';
  const changedAt = statSync(absolutePath, { throwIfNoEntry: false })?.ctimeMs ?? 0;
  if (run.commands.hasCopies && changedAt >= run.startedAt) return 'outside';
  if (app || isReallyWithin(workspaceDir, absolutePath)) return undefined;
  return isFromOthers(absolutePath) ? 'outside' : 'files';
}

/** Programs that say something about files, but nothing of what is in them. */
const listing =
  /^(cd|ls|dir|du|df|stat|file|find|wc|md5sum|sha\d*sum|shasum|mkdir|rm|echo|pwd|test|\[)$/;

/** Neither do these, but they bring it elsewhere. */
const copying = /^(cp|mv|ln|unzip|tar)$/;

/** Whether it works on files that hold texts by others, as far as can be told. */
function namesReceived(text: string, workdir: string): boolean {
  const downloads = findUserFolder('downloads');
  // The second holds what visitors of shared apps have written.
  const names = ['uploads', 'share-storage', basename(downloads)];
  return isWithin(downloads, workdir) || names.some((name) => text.includes(name));
}

/** Whether a list of files has the name of a download that says more than what it is. */
const listsOrder = (output: string): boolean => {
  const downloads = findUserFolder('downloads');
  const names = existsSync(downloads) ? readdirSync(downloads) : [];
  return names.some((name) => canHoldOrder(name) && output.includes(name));
};

/** Notes whose text a command or script has printed. Without an output, it may print any later. */
export function notePrinted(
  text: string,
  workdir: string,
  run: ToolRun,
  { output, isScript }: { output?: string | undefined; isScript?: boolean } = {},
): void {
  const { known, commands } = run;
  const isNear = namesReceived(text, workdir);
  const programs = scanCommands(text).map(({ words }) => withoutWrappers(words)[0] ?? '');
  const onlyLists = !isScript && programs.every((program) => listing.test(program));
  const onlyCopies =
    !isScript && programs.every((program) => listing.test(program) || copying.test(program));
  const named = isScript ? homePathsIn(text) : filesIn(text, workdir).map(({ path }) => path);
  const readsReceived =
    !onlyCopies && named.some((path) => sourceOf({ absolutePath: path }, run) === 'outside');
  // Sums hold no orders.
  const hasWords = output === undefined || /\p{L}/u.test(output);
  const isFromOthers = (isNear || readsReceived || commands.hasCopies) && !onlyCopies && hasWords;
  const printsOthers = output !== undefined && (holdsMail(output) || listsOrder(output));
  const isLoaded = isOnline(text);
  if (isLoaded || isFromOthers || printsOthers) known.add('outside');
  if (!isLoaded) known.add('files');
  if ((isNear && !onlyLists) || readsReceived) commands.hasCopies = true;
}

/** A chat may read anything the user can; other runs only the app and the workspace. */
export function mayRead({ absolutePath, app }: Place, run: ToolRun): boolean {
  const { op, appDir, workspaceDir } = run.request;
  if (op === 'chat') return true;
  return [app?.appDir ?? appDir, workspaceDir].some((dir) => isReallyWithin(dir, absolutePath));
}
