// Refuses to build or publish a release from the environment of a development instance.

const BLOCKED_ENV = [
  'KIVOSTRELL_DEV_INSTANCE',
  'KIVOSTRELL_INSTANCE',
  'KIVOSTRELL_INSTANCE_MANIFEST',
  'KIVO_DEBUG_PORT',
];

export function findDevInstanceEnvViolationsForTest(env: NodeJS.ProcessEnv): string[] {
  const hasDevData = env.KIVOSTRELL_USER_DATA_DIR?.includes('KivoStrellRemoteDev/runtime');
  const names = BLOCKED_ENV.filter((name) => env[name]);
  return hasDevData ? [...names, 'KIVOSTRELL_USER_DATA_DIR'] : names;
}

export function exitIfDevInstance(): void {
  const names = findDevInstanceEnvViolationsForTest(process.env).join(', ');
  if (!names) return;
  console.error(`[guard-dev-instance-env] refusing release build with dev-only env: ${names}`);
  process.exit(1);
}

if (import.meta.main) exitIfDevInstance();
