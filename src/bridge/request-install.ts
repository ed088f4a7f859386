// Installs a single-file package that the user brought in, if that needs no help from the agent.
import { resolveLocalizedString } from '../../contracts/locales.ts';
import { normalizeAppId } from '../../contracts/package/draft-app-id.ts';
import {
  type InstallActionPlan,
  resolveInstallAction,
} from '../../contracts/sharing/install-plan.ts';
import { substituteConfigValues } from '../../contracts/sharing/placeholders.ts';
import { THEME_ACCENT } from '../../contracts/theme/colors.ts';
import { useAppStore } from '../store/apps/app-store.ts';
import type { PendingAppStatus } from '../store/apps/pending-slice.ts';
import { type PackageRecord, pushLocalApp } from '../store/apps/push-local-app.ts';
import { useChatStore } from '../store/chat/chat-store.ts';
import { resolveMessageBucket } from './buckets.ts';

/** How long the sidebar's placeholder shows each step of a direct install. */
const PLACEHOLDER_STEPS: [PendingAppStatus, durationMs: number][] = [
  ['sent', 400],
  ['configuring', 600],
];

/** False when the package is refused. Otherwise it settles once the app is installed. */
export async function requestInstall(record: PackageRecord): Promise<boolean> {
  const { manifest } = record;
  const refuse = (reason: string) => {
    console.warn(`[app-store] requestInstall: ${manifest.id} refused: ${reason}`);
    return false;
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

  const name = resolveLocalizedString(manifest.name, 'en') || 'Unknown';
  if (plan.action === 'install_direct') await showPlaceholder(record, name);
  await pushLocalApp({ ...record, html });
  useChatStore.getState().showAppInstalledMessage(resolveMessageBucket(), name);
  return true;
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

async function showPlaceholder({ manifest }: PackageRecord, app_name: string): Promise<void> {
  const { setPendingApp, removePendingApp } = useAppStore.getState();
  const app_id = normalizeAppId(manifest.id);
  const color = manifest.color ?? THEME_ACCENT;
  for (const [status, durationMs] of PLACEHOLDER_STEPS) {
    setPendingApp({ app_id, app_name, color, status, kind: 'installing', created_at: Date.now() });
    await new Promise((resolve) => setTimeout(resolve, durationMs));
  }
  removePendingApp(app_id);
}
