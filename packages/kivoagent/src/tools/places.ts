// Resolves the model's paths to a file of an app or to a location outside it.
import { existsSync } from 'node:fs';
import { isAbsolute, join, relative, resolve, sep } from 'node:path';
import { isReallyWithin, isWithin } from '@kivostrell/node-kit/path-containment';
import { expandHome } from '@kivostrell/node-kit/user-folders';
import type { RunRequest } from '../interface.ts';
import type { ToolRun } from './tool.ts';

export interface Place {
  absolutePath: string;
  /** Set for a file of an app; only such files can be written. */
  app?: { appId: string; relativePath: string; appDir: string };
}

/** The app id used for the main chat, which is not an app. */
export const mainChatId = 'main-chat';

/** The app to which belongs what the user says and what is left for later: in a messenger, the main chat. */
export const chatOf = ({ standsInFor, appId }: RunRequest): string => standsInFor?.appId ?? appId;

export async function locate(path: string, run: ToolRun): Promise<Place> {
  const { appId, appDir, workspaceDir } = run.request;
  const asked = expandHome(path.trim());

  // The agent addresses an app's folder as `apps/<app id>`.
  const named = /^(?:\.[/\\])?apps[/\\]([^/\\]+)(?:[/\\](.*))?$/.exec(asked);
  if (named?.[1] === appId) return inApp(appDir, appId, named[2] ?? '');
  if (named?.[1] && chatOf(run.request) === mainChatId) {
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

/** A chat may read anything the user can; other runs only the app and the workspace. */
export function mayRead({ absolutePath, app }: Place, run: ToolRun): boolean {
  const { op, appDir, workspaceDir } = run.request;
  if (op === 'chat') return true;
  return [app?.appDir ?? appDir, workspaceDir].some((dir) => isReallyWithin(dir, absolutePath));
}
