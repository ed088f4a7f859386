// Checks that the installed app declares what its approved plan promised.
import type { CapabilityPlan } from '../../contracts/authoring/plan.ts';
import { type InstalledStructure, loadInstalledStructure } from './installed-structure.ts';

/** Apart from the runtime probe, a member counts by being present. */
interface CapabilityRuntimeEvidence {
  runtimeProbe?: { ok: boolean } | null;
  gates?: Record<string, string | undefined> | null;
  snapshot?: unknown;
  visual?: unknown;
  visualEvidence?: unknown;
  sandboxEvidence?: unknown;
  interaction?: unknown;
  sandboxInteract?: unknown;
}

interface CapabilityCheck {
  kind: keyof typeof blockerTexts;
  id: string;
  ok: boolean;
  /** Everything of this kind that the app declares. */
  declared?: unknown[];
  binaries?: unknown[];
}

export interface CapabilityGateResult {
  ok: boolean;
  checks: CapabilityCheck[];
  blockers: string[];
}

interface CapabilityGateInput {
  plan: { capabilityPlan?: CapabilityPlan } | null | undefined;
  installedDir: string | null | undefined;
  runtimeEvidence?: CapabilityRuntimeEvidence | null;
}

const blockerTexts = {
  manifest_capability: (id: string) =>
    `required ${id}, but manifest/handlers did not structurally declare it`,
  dependency: (id: string) => `dependency ${id} was not declared in package dependencies`,
  shared_lib: (id: string) => `shared_lib ${id} was not structurally declared`,
  python: () => 'required Python/Pyodide, but app metadata did not declare it',
  daemon: () => 'required daemon/background process, but app metadata did not declare one',
  host_process: (id: string) =>
    `required ${id}, but manifest did not declare both capability and binaries`,
  runtime_evidence: (id: string) =>
    `required runtime evidence ${id}, but final evidence did not include it`,
};

/** Passes without a plan. Never throws because of the app's content. */
export function validateCapabilityPlan(input: CapabilityGateInput): CapabilityGateResult {
  const { plan, installedDir, runtimeEvidence = null } = input;
  if (!plan?.capabilityPlan || !installedDir) return { ok: true, checks: [], blockers: [] };
  const checks = [
    ...checkDeclarations(plan.capabilityPlan, loadInstalledStructure(installedDir)),
    ...plan.capabilityPlan.evidenceChecks.map(
      (id): CapabilityCheck => ({
        kind: 'runtime_evidence',
        id,
        ok: hasRuntimeEvidence(runtimeEvidence, id),
      }),
    ),
  ];
  const blockers = checks
    .filter(({ ok }) => !ok)
    .map(({ kind, id }) => `CapabilityPlan ${blockerTexts[kind](id)}`);
  return { ok: blockers.length === 0, checks, blockers };
}

function checkDeclarations(plan: CapabilityPlan, app: InstalledStructure): CapabilityCheck[] {
  const { capabilities, binaries, daemons } = app;
  const checkNames = (kind: CapabilityCheck['kind'], required: string[], names: Set<string>) =>
    required.map((id) => ({ kind, id, ok: names.has(id), declared: [...names].sort() }));
  const checks: CapabilityCheck[] = [
    ...checkNames('manifest_capability', plan.manifestCapabilities, capabilities),
    ...checkNames('dependency', plan.dependencies, app.dependencies),
    ...checkNames('shared_lib', plan.sharedLibs, app.sharedLibs),
  ];
  if (plan.python.required) checks.push({ kind: 'python', id: 'python', ok: app.python.declared });
  if (plan.daemon.required) {
    // The guides teach the capability and a program. A list of daemons is an older form.
    const ok =
      daemons.length > 0 || (capabilities.has('host.process.daemon') && binaries.length > 0);
    checks.push({ kind: 'daemon', id: 'daemon', ok, declared: daemons });
  }
  if (plan.hostProcess.required) {
    const id = 'host.process.spawn';
    const ok = capabilities.has(id) && binaries.length > 0;
    checks.push({ kind: 'host_process', id, ok, binaries });
  }
  return checks;
}

function hasRuntimeEvidence(evidence: CapabilityRuntimeEvidence | null, id: string): boolean {
  if (!evidence) return false;
  switch (id) {
    case 'runtime_probe':
      return evidence.runtimeProbe?.ok === true || evidence.gates?.runtime_probe === 'passed';
    case 'runtime_snapshot':
      return Boolean(evidence.snapshot || evidence.visual || evidence.sandboxEvidence);
    case 'sandbox_interact':
      return Boolean(evidence.interaction || evidence.sandboxInteract || evidence.sandboxEvidence);
    default:
      return true;
  }
}
