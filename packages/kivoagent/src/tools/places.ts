// Where a path of the model leads: into the app that the run works on, or somewhere else.
import { existsSync, realpathSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, isAbsolute, join, relative, resolve, sep } from 'node:path';
import type { ToolRun } from './tool.ts';

export interface Place {
  absolutePath: string;
  /** Set for a file of an app; only such files can be written. */
  app?: { appId: string; relativePath: string; appDir: string };
}

/** Stands for the main chat, which is no app. */
export const mainChatId = 'main-chat';

export async function locate(path: string, run: ToolRun): Promise<Place> {
  const { appId, appDir, workspaceDir } = run.request;
  const asked = path.trim().replace(/^~(?=$|[/\\])/, homedir());

  // The agent knows an app's folder as `apps/<app id>` of its workspace.
  const named = /^(?:\.\/)?apps\/([^/\\]+)(?:[/\\](.*))?$/.exec(asked);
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

/** Chats may read what their user may read; work on an app stays with the app and the workspace. */
export function mayRead({ absolutePath, app }: Place, run: ToolRun): boolean {
  const { op, appDir, workspaceDir } = run.request;
  if (op === 'chat') return true;
  const real = realPath(absolutePath);
  const readable = [app?.appDir ?? appDir, workspaceDir];
  return readable.some((dir) => isWithin(realPath(dir), real));
}

/** The path with its links followed, as far as it exists. */
function realPath(path: string): string {
  if (existsSync(path)) return realpathSync(path);
  const parent = dirname(path);
  return parent === path ? path : join(realPath(parent), path.slice(parent.length));
}

export function isWithin(dir: string, path: string): boolean {
  const way = relative(dir, path);
  return way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way);
}
