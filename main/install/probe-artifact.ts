// Tells whether a package would install, without installing it.
import { withTimeout } from '@kivostrell/desktop-runtime/timeout';
import { messageOf } from '../../contracts/message-of.ts';
import { readNormalizedHandlers } from '../../contracts/package/app-dir-reader.ts';
import { readDeclaredJobs } from '../runtime/app-jobs.ts';
import { declareAppMcp } from './app-mcp.ts';
import { validateKivoPackage } from './engine-adapter.ts';
import { attempt } from './failure.ts';
import { removeTree } from './file-tree.ts';
import { extractArtifact, readVerifiedArtifact } from './staging.ts';
import { createStagingDir } from './work-folders.ts';

interface ProbeRequest {
  artifactPath: string;
  checksum: string;
  appId: string;
  timeoutMs: number;
}

interface ProbeCheck {
  id: 'checksum' | 'unpack' | 'package' | 'mcp' | 'schedules' | 'timeout';
  ok: boolean;
  message?: string;
}

/** The checks build on each other, so the first failed one is the last in the list. */
export async function validateArtifactRuntime(
  request: ProbeRequest,
): Promise<{ ok: boolean; checks: ProbeCheck[] }> {
  const checks = await withTimeout(
    runChecks(request),
    request.timeoutMs,
    'the package check timed out',
  ).catch((error): ProbeCheck[] => [{ id: 'timeout', ok: false, message: messageOf(error) }]);
  return { ok: checks.every(({ ok }) => ok), checks };
}

async function runChecks(request: ProbeRequest): Promise<ProbeCheck[]> {
  const { appId } = request;
  let bytes: Buffer;
  let folder = '';
  const steps: [ProbeCheck['id'], () => unknown][] = [
    ['checksum', async () => (bytes = await readVerifiedArtifact(request))],
    [
      'unpack',
      async () => {
        folder = await createStagingDir();
        await extractArtifact(bytes, folder);
      },
    ],
    ['package', () => validateKivoPackage(folder)],
    ['mcp', () => declareAppMcp(folder, appId)],
    ['schedules', () => readDeclaredJobs(appId, readNormalizedHandlers(folder))],
  ];
  const checks: ProbeCheck[] = [];
  for (const [id, run] of steps) {
    try {
      await run();
      checks.push({ id, ok: true });
    } catch (error) {
      checks.push({ id, ok: false, message: messageOf(error) });
      break;
    }
  }
  if (folder) await attempt('removing the staging folder', () => removeTree(folder));
  return checks;
}
