import { getAppContainerDir, resolveAppFilePath } from '../app-home/app-paths.ts';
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
    resolveMainPath: (appId, relativePath) => resolveAppFilePath(appId, relativePath, 'main'),
    readMeta: (appId) => readMeta(getAppContainerDir(appId)),
  });
}
