// Installs a single-file package that the user brought in, if that needs no help from the agent.
import {
  type InstallActionPlan,
  resolveInstallAction,
} from '../../contracts/sharing/install-plan.ts';
import { substituteConfigValues } from '../../contracts/sharing/placeholders.ts';
import { validatePackageSetup } from '../../contracts/sharing/validate-setup.ts';
import { desktopAPI } from '../desktop-api.ts';
import type { KivoAppPackage } from '../store/apps/app-entry.ts';

export type PackageRecord = Pick<KivoAppPackage, 'manifest'> & Partial<KivoAppPackage>;

/** Undefined when the package is refused. Otherwise it gives the main process's answer. */
export async function requestInstall(record: PackageRecord) {
  const { manifest, meta, prompt, setup, session } = record;
  const refuse = (reason: string) => {
    console.warn(`[app-store] requestInstall: ${manifest.id} refused: ${reason}`);
    return undefined;
  };
  if (!manifest.id) return refuse('missing manifest.id');
  const plan = resolveInstallAction(record);
  if (!plan.valid) return refuse(plan.diagnostics.map(({ message }) => message).join('; '));
  if (plan.action !== 'install_direct' && plan.action !== 'install_with_config') {
    return refuse(`"${plan.action}" requires local AI generation`);
  }
  const html = plan.action === 'install_direct' ? (record.html ?? '') : fillDefaults(record, plan);
  if (html === undefined) return refuse('requires config resolution not available locally');
  // Nothing draws the page description that very old packages have instead.
  if (html.trim() === '') return refuse('has no page');
  // Loaded on demand: the rules bring the bridge's schemas with them.
  const { validateKivoHtml } = await import('../../contracts/review/compliance.ts');
  const blockers = validateKivoHtml(html, manifest)
    .filter(({ severity }) => severity === 'critical')
    .map(({ rule, message }) => `Rule ${rule}: ${message}`);
  if (blockers.length > 0) return refuse(blockers.join('; '));

  const warnings = setup ? validatePackageSetup(setup, html) : [];
  if (warnings.length > 0) {
    console.warn(`[app-store] Setup v2 validation warnings for ${manifest.id}:`, warnings);
  }
  // The prompt is what the next export tells about the app.
  const dna = prompt && { ...meta, prompt };
  return desktopAPI()?.kivoImportLegacyInstall?.({ manifest, html, meta, dna, setup, session });
}

/** Undefined unless the defaults fill every placeholder of the page. */
function fillDefaults({ html = '' }: PackageRecord, plan: InstallActionPlan): string | undefined {
  const fields = plan.pending_config ?? [];
  if (plan.user_input_required_count + plan.auto_resolvable_count > 0) return undefined;
  const defaults = Object.fromEntries(fields.map((field) => [field.key, field.default]));
  const filled = substituteConfigValues(html, defaults);
  if (filled.unsafe_context_keys.length > 0) {
    console.warn('[app-store] values filled into scripts or styles:', filled.unsafe_context_keys);
  }
  return filled.has_residual_placeholders ? undefined : filled.html;
}
