import { isReallyWithin } from '@kivostrell/node-kit/path-containment';
import { getAppContainerDir, resolveAppDir, resolveAppFilePath } from '../app-home/app-paths.ts';
import { readMeta } from './meta.ts';
import {
  ReadMainFileRateLimiter,
  type ReadMainFileRequest,
  type ReadMainFileResult,
  readMainFile,
} from './read-main-file.ts';

const limiter = new ReadMainFileRateLimiter();

/** The tool `readMainFile` as the engine offers it. */
export function readMainFileForAgent(request: ReadMainFileRequest): Promise<ReadMainFileResult> {
  return readMainFile(request, {
    limiter,
    auditLog: (entry) => console.log('[read-main-file]', JSON.stringify(entry)),
    resolveMainPath,
    readMeta: (appId) => readMeta(getAppContainerDir(appId)),
  });
}

/** Undefined for a path that leaves the stable copy, by its name or through a symbolic link. */
export function resolveMainPath(appId: string, relativePath: string): string | undefined {
  const path = resolveAppFilePath(appId, relativePath, 'main');
  return path && isReallyWithin(resolveAppDir(appId, 'main'), path) ? path : undefined;
}
