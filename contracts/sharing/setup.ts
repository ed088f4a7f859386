// The `setup` record of a single-file package: what a receiving user or agent has to fill in.

export interface KivoAppSetup {
  /** `ready` (the default): the page is finished. `template`: an agent must complete it. */
  app_mode?: 'ready' | 'template';
  config_fields?: KivoConfigField[];
  ai_tasks?: KivoAiTask[];
  install_contract?: KivoInstallContract;
  services?: KivoService[];
  install_notes?: string;
  share_profile?: { ai_handoff_notes?: string };
}

export interface KivoConfigField {
  /** The page uses it as {{KEY}}. */
  key: string;
  label?: string;
  type?: string;
  required?: boolean;
  description?: string;
  /** Never substituted into the page and never shared: the user sets it through the app bridge. */
  sensitive?: boolean;
  /** The value can be found without asking the user. */
  auto_resolve?: boolean;
  default?: unknown;
}

export interface KivoAiTask {
  id: string;
  type?: string;
  /** True when absent. */
  required?: boolean;
  title?: string;
  instruction?: string;
  html_marker?: string;
}

interface KivoService {
  name: string;
  type?: string;
  required?: boolean;
  description?: string;
  auto_discover_hint?: string;
}

/** What an install may change in the page: only placeholders (`ready`) or only slots (`template`). */
export interface KivoInstallContract {
  mode: 'ready' | 'template';
  slots?: KivoSlotMarker[];
  immutable_segments?: ImmutableSegment[];
}

export interface KivoSlotMarker {
  id: string;
  max_bytes?: number;
}

export interface ImmutableSegment {
  segment_id: string;
  hash: string;
}

/** The members of a package that sharing and install analysis read; all others pass through. */
export interface ConfigurablePackage {
  manifest: { id: string; name: unknown };
  html?: string;
  code?: unknown;
  setup?: KivoAppSetup;
  prompt?: { seed?: unknown; history?: unknown; seed_hash?: string };
  meta?: { package_hash?: string; component_hashes?: { html?: string }; built_at?: string };
}

export function hasDefault(field: KivoConfigField): boolean {
  return (field.default ?? '') !== '';
}
