// Opens a temporary host on a staging workspace: mount, partition, policy and registry entry.
import { createHash } from 'node:crypto';
import { join } from 'node:path';
import { isText } from '../../contracts/records.ts';
import { handleAppContentRequest } from '../app-content/app-content.ts';
import { APP_CONTENT_SCHEMES } from '../app-content/schemes.ts';
import { readServedManifest } from '../app-content/served-folder.ts';
import { registerMount } from '../app-home/staging-mounts.ts';
import { createEphemeralPartition } from './partitions.ts';
import type { EphemeralRunContext } from './run-context.ts';
import { SandboxPolicy } from './sandbox-policy.ts';
import { register } from './target-registry.ts';

/** End it with a `DestroyCoordinator`. */
export function openStagingHost(probeAppId: string, workspaceRoot: string): EphemeralRunContext {
  const manifest = readServedManifest(workspaceRoot) ?? {};
  // Manifests name no hosts, and nobody has approved their capabilities yet: nothing is opened.
  const sandboxPolicy = SandboxPolicy.ephemeralHard(probeAppId);
  const { partitionId, __session: session } = createEphemeralPartition(probeAppId);
  sandboxPolicy.applyTo(session);
  for (const { name } of APP_CONTENT_SCHEMES) {
    session.handleScheme(name, async (request) => {
      const response = await handleAppContentRequest(request);
      for (const header of sandboxPolicy.toResponseHeaders()) response.headers.append(...header);
      return response;
    });
  }
  registerMount(probeAppId, workspaceRoot);
  return register({
    context: {
      sessionId: probeAppId,
      runId: probeAppId,
      viewId: probeAppId,
      logicalAppId: isText(manifest.id) ? manifest.id : probeAppId,
      workspaceRoot,
      observabilityRoot: workspaceRoot,
      partitionId,
      sandboxPolicy,
      manifestRef: {
        sourceKind: 'local-file',
        absolutePath: join(workspaceRoot, 'manifest.json'),
        contentHash: createHash('sha256').update(JSON.stringify(manifest)).digest('hex'),
      },
      lifecycleState: 'active',
    },
  }).context;
}
