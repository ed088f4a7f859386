import { isOneOf, isRecord, isText } from '../records.ts';
import { isIntegerWithin, refuse, show } from './problem.ts';

type Manifest = Record<string, unknown>;

const envPolicies = ['isolated', 'inherit'] as const;
const envNamePattern = /^[A-Za-z_][A-Za-z0-9_]*$/;
const portBounds = [1, 65_535] as const;
const timeoutBoundsMs = [100, 600_000] as const;

export function checkEnvironment({ env_policy, env_whitelist }: Manifest): void {
  if (env_policy !== undefined && !isOneOf(envPolicies, env_policy)) {
    refuse(
      `env_policy must be one of [${envPolicies.join('|')}] if present, got ${show(env_policy)}`,
    );
  }
  if (env_policy === 'isolated') checkEnvWhitelist(env_whitelist);
  if (env_policy === 'isolated' || env_whitelist === undefined) return;
  if (env_policy === 'inherit') {
    refuse(
      "env_policy=inherit must NOT declare env_whitelist[] (the whitelist is meaningless when inheriting all env). Switch env_policy to 'isolated' if you want filtering.",
    );
  }
  refuse(
    'env_whitelist declared without env_policy — declare env_policy=isolated to make the whitelist meaningful, or drop the whitelist.',
  );
}

function checkEnvWhitelist(names: unknown): void {
  if (!Array.isArray(names) || names.length === 0) {
    refuse(
      'env_policy=isolated requires env_whitelist[] (non-empty array of env var names that leak through). Use env_policy=inherit if you want host env wholesale.',
    );
  }
  const earlier = new Set<unknown>();
  for (const [index, name] of names.entries()) {
    const field = `env_whitelist[${index}]`;
    if (typeof name !== 'string' || !envNamePattern.test(name)) {
      refuse(`${field} must match POSIX env name (${envNamePattern}), got ${show(name)}`);
    }
    if (earlier.has(name)) refuse(`${field} ${show(name)} duplicates an earlier entry`);
    earlier.add(name);
  }
}

export function checkProcessLifecycle(
  { process_lifecycle }: Manifest,
  capabilities: string[],
): void {
  if (process_lifecycle === undefined) return;
  if (!isRecord(process_lifecycle)) refuse('process_lifecycle must be an object if present');
  checkReadyCondition(process_lifecycle.ready_condition);
  const daemons = ['host.process.daemon', 'host.process.stream'];
  if (!daemons.some((capability) => capabilities.includes(capability))) {
    refuse(
      'process_lifecycle.ready_condition is only meaningful when host.process.daemon (or legacy host.process.stream) is declared in capabilities[] — drop the block or declare the cap.',
    );
  }
}

function checkReadyCondition(condition: unknown): void {
  if (condition === undefined) return;
  const field = 'process_lifecycle.ready_condition';
  if (!isRecord(condition)) refuse(`${field} must be an object if present`);
  const { stdout_regex, port_check, timeout_ms } = condition;
  if (stdout_regex !== undefined && !isText(stdout_regex)) {
    refuse(`${field}.stdout_regex must be a non-empty string if present`);
  }
  if (port_check !== undefined && !isIntegerWithin(port_check, ...portBounds)) {
    refuse(
      `${field}.port_check must be integer in [${portBounds.join('..')}], got ${show(port_check)}`,
    );
  }
  if (timeout_ms !== undefined && !isIntegerWithin(timeout_ms, ...timeoutBoundsMs)) {
    refuse(
      `${field}.timeout_ms must be integer in [${timeoutBoundsMs.join('..')}] ms, got ${show(timeout_ms)}`,
    );
  }
  if (stdout_regex === undefined && port_check === undefined) {
    refuse(
      `${field} must declare at least one of stdout_regex or port_check (timeout_ms alone is meaningless — drop the ready_condition block instead).`,
    );
  }
}
