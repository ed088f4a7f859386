import { CAPABILITY_IFRAME_ALLOW } from '../../../contracts/page-runtime/page-policy.ts';
import { ownValue } from '../../../contracts/records.ts';

/** "Same origin" is the app's own: its page is never served from the shell's. */
export function buildSandboxAttrs(capabilities: readonly string[] = []) {
  const features = capabilities.flatMap((name) => ownValue(CAPABILITY_IFRAME_ALLOW, name) ?? []);
  return {
    sandbox: 'allow-scripts allow-same-origin allow-modals',
    allow: features.join('; ') || undefined,
  };
}
