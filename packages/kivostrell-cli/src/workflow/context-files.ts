// The facts that prepare leaves in a workspace for whoever writes the app.
import { readdirSync, statSync } from 'node:fs';
import { resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { AuthoringOp } from '../../../../contracts/authoring/commands.ts';
import { REQUIRED_FIELDS } from '../../../../contracts/authoring/manifest-coercion.ts';
import { CAPABILITY_TIERS } from '../../../../contracts/capabilities/tiers.ts';
import { SHARED_LIBRARY_REGISTRY } from '../../../../contracts/shared-libs/registry.ts';
import type { WorkflowRun } from './run.ts';

export function describeContext({ installId, runId, dir }: WorkflowRun, op: AuthoringOp) {
  return {
    schema: 'kivostrell.authoring-context.v1',
    appId: installId,
    op,
    runId,
    dir,
    layout: 'The app is at the root of this folder. Names that start with a dot are never packed.',
    manifest: {
      required: REQUIRED_FIELDS,
      entries: 'Leave it out: packing adds the file list.',
      capabilities: Object.keys(CAPABILITY_TIERS),
      shared_libs: Object.keys(SHARED_LIBRARY_REGISTRY),
    },
    guides: ['kivoapp rules', 'kivoapp skill'],
  };
}

export type SourceReference =
  | { ref: string; kind: 'url' | 'repository' | 'unknown' }
  | { ref: string; kind: 'file' | 'directory'; path: string; entries?: string[] };

export function describeSource(ref: string): SourceReference {
  if (/^https?:\/\//i.test(ref)) return { ref, kind: ref.endsWith('.git') ? 'repository' : 'url' };
  try {
    const path = ref.startsWith('file:') ? fileURLToPath(ref) : resolve(ref);
    if (!statSync(path).isDirectory()) return { ref, kind: 'file', path };
    return { ref, kind: 'directory', path, entries: readdirSync(path).slice(0, 50) };
  } catch {
    return { ref, kind: /^[\w-]+\/[\w.-]+$/.test(ref) ? 'repository' : 'unknown' };
  }
}
