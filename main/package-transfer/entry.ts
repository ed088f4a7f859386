import { registerOnFirstUse } from '../ipc/registry.ts';

export function start(): void {
  registerOnFirstUse(
    [
      'kivo:export:v2',
      'kivo:export:v2:describe',
      'kivo:import:sniff',
      'kivo:import:v2:peek-capabilities',
      'kivo:import:v2:install',
      'kivo:import:v2:unpack',
      'kivo:read-tree',
      'kivo:install:consent-reply',
      'capability:audit:append',
      'kivoagent:mcp:public-expose-audit',
    ],
    async () => (await import('./channels.ts')).registerKivoIoIPC(),
  );
}

export async function seedPresets(): Promise<void> {
  await (await import('./seed-presets.ts')).seedPresetApps();
}
