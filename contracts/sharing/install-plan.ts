// Decides, before anything is written, how a received single-file package can be installed.
import { listPlaceholderKeys } from './placeholders.ts';
import {
  type ConfigurablePackage,
  hasDefault,
  type KivoAiTask,
  type KivoAppSetup,
  type KivoConfigField,
} from './setup.ts';

interface InstallDiagnostic {
  severity: 'error' | 'warning' | 'info';
  code: string;
  message: string;
}

export interface InstallActionPlan {
  valid: boolean;
  /** Absent when the plan is not valid. */
  action?: 'install_direct' | 'install_with_config' | 'complete_template' | 'generate_fresh';
  reason: string;
  pending_config?: KivoConfigField[];
  pending_tasks?: KivoAiTask[];
  auto_resolvable_count: number;
  user_input_required_count: number;
  has_install_contract: boolean;
  diagnostics: InstallDiagnostic[];
}

type Outcome = Partial<InstallActionPlan> & { reason: string };
type Report = (severity: InstallDiagnostic['severity'], code: string, message: string) => void;

export function resolveInstallAction(pkg: ConfigurablePackage): InstallActionPlan {
  const diagnostics: InstallDiagnostic[] = [];
  const report: Report = (severity, code, message) => diagnostics.push({ severity, code, message });
  const setup = pkg.setup ?? {};
  const html = pkg.html ?? '';
  const hasContent = html.trim() !== '' || (pkg.code ?? null) !== null;
  let outcome: Outcome;
  if (!hasContent) outcome = planWithoutContent(pkg, report);
  else if (setup.app_mode === 'template') outcome = planTemplate(setup, report);
  else outcome = planReady(html, setup, report);
  return {
    valid: outcome.action !== undefined,
    auto_resolvable_count: 0,
    user_input_required_count: 0,
    has_install_contract: hasContent && Boolean(setup.install_contract),
    diagnostics,
    ...outcome,
  };
}

function planWithoutContent({ setup, prompt }: ConfigurablePackage, report: Report): Outcome {
  if (setup?.app_mode === 'template') {
    report(
      'warning',
      'TEMPLATE_NO_HTML',
      'app_mode is "template" but package has no HTML. Template tasks cannot be completed. Falling back to generate_fresh.',
    );
  }
  if (prompt?.seed) {
    report('info', 'GENERATE_FROM_DNA', 'No HTML in package. AI will generate from DNA/manifest.');
    const reason = 'Package contains DNA but no HTML. AI must generate the app.';
    return { action: 'generate_fresh', reason };
  }
  report(
    'error',
    'NO_RENDER_NO_DNA',
    'Package has no HTML, no code, and no DNA seed. Cannot install or generate.',
  );
  return { reason: 'Package has no renderable content and no DNA to generate from.' };
}

function planTemplate({ ai_tasks, install_contract }: KivoAppSetup, report: Report): Outcome {
  const tasks = (ai_tasks ?? []).filter(({ required }) => required !== false);
  if (tasks.length === 0) {
    report(
      'warning',
      'TEMPLATE_NO_TASKS',
      'app_mode is "template" but no required ai_tasks declared. AI may not know what to complete.',
    );
  }
  if (!install_contract) {
    report(
      'warning',
      'TEMPLATE_NO_CONTRACT',
      'Template app has no install_contract. AI modifications are unbounded.',
    );
  }
  return {
    action: 'complete_template',
    reason: `Template app with ${tasks.length} required AI task(s).`,
    ...(tasks.length > 0 && { pending_tasks: tasks }),
  };
}

function planReady(html: string, setup: KivoAppSetup, report: Report): Outcome {
  const fields = setup.config_fields ?? [];
  const keys = listPlaceholderKeys(html);
  reportMismatches(keys, fields, report);

  const pending = fields.filter(({ sensitive, key }) => !sensitive && keys.includes(key));
  const secretCount = fields.filter((field) => field.sensitive && lacksValue(field)).length;
  if (secretCount > 0) {
    report(
      'info',
      'SENSITIVE_FIELDS_NEED_SETUP',
      `${secretCount} sensitive field(s) require user setup via bridge (not HTML substitution).`,
    );
  }
  if (fields.length > 0 && !setup.install_contract) {
    report(
      'warning',
      'READY_NO_CONTRACT',
      'Ready-mode app with config_fields but no install_contract. HTML integrity is not protected during install.',
    );
  }
  if (pending.length === 0 && secretCount === 0) {
    const reason = 'HTML is complete with no configuration needed. Ready to install.';
    return { action: 'install_direct', reason };
  }

  const automatic = pending.filter((field) => field.auto_resolve);
  const manual = pending.filter((field) => !field.auto_resolve);
  const needInput = manual.filter(lacksValue);
  const inputCount = needInput.length + secretCount;
  return {
    action: 'install_with_config',
    reason: `HTML complete. ${pending.length} config field(s) to resolve (${inputCount} need user input, ${automatic.length} auto-resolvable).`,
    pending_config: [...needInput, ...manual.filter((field) => !lacksValue(field)), ...automatic],
    auto_resolvable_count: automatic.length,
    user_input_required_count: inputCount,
  };
}

function reportMismatches(keys: string[], fields: KivoConfigField[], report: Report): void {
  for (const key of keys) {
    if (fields.some((field) => field.key === key)) continue;
    const message = `HTML contains {{${key}}} but no matching config_field declared.`;
    report('warning', 'ORPHAN_PLACEHOLDER', message);
  }
  for (const { key, sensitive } of fields) {
    if (sensitive || keys.includes(key)) continue;
    const message = `config_field "${key}" has no {{${key}}} placeholder in HTML. May be used via bridge only.`;
    report('info', 'UNUSED_CONFIG_FIELD', message);
  }
}

function lacksValue(field: KivoConfigField): boolean {
  return Boolean(field.required) && !hasDefault(field);
}

/** What a user or an agent needs to know to configure a package. */
export function buildInstallSetupContext(
  { manifest, setup, meta }: ConfigurablePackage,
  fields = setup?.config_fields ?? [],
) {
  return {
    app_id: manifest.id,
    app_name: manifest.name,
    fields: fields.map(({ default: current_default, sensitive = false, ...field }) => ({
      ...field,
      sensitive,
      current_default,
    })),
    html_is_immutable: (setup?.app_mode ?? 'ready') === 'ready',
    html_hash: meta?.component_hashes?.html ?? meta?.package_hash,
    install_notes: setup?.install_notes,
    ai_handoff_notes: setup?.share_profile?.ai_handoff_notes,
    services: setup?.services ?? [],
  };
}
