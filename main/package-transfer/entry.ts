import { handleOrReject, registerOnFirstUse } from '../ipc/registry.ts';
import { answerConsent, pendingConsents } from './consent-questions.ts';

export function start(): void {
  handleOrReject('kivo:install:consent-reply', answerConsent);
  handleOrReject('kivo:install:consent-pending', pendingConsents);
  registerOnFirstUse(
    [
      'kivo:export:v2',
      'kivo:export:v2:describe',
      'kivo:import:sniff',
      'kivo:import:v2:peek-capabilities',
      'kivo:import:v2:install',
      'kivo:import:v2:unpack',
      'kivo:read-tree',
      'capability:audit:append',
      'kivoagent:mcp:public-expose-audit',
    ],
    async () => (await import('./channels.ts')).registerKivoIoIPC(),
  );
}

export async function seedPresets(): Promise<void> {
  await (await import('./seed-presets.ts')).seedPresetApps();
}
