// The design tokens that app pages style themselves with. Both appearances define the same names in
// the same order.

/** Name → value in the dark and in the light appearance. */
const tokens: Readonly<Record<string, readonly [dark: string, light: string]>> = {
  '--kivo-agent': ['#30D158', '#008932'],
  '--kivo-focus-ring': ['rgba(48, 209, 88, 0.55)', 'rgba(0, 137, 50, 0.42)'],
  '--kivo-bg-page': ['#000000', '#F2F2F7'],
  '--kivo-bg-base': ['#08080C', '#FFFFFF'],
  '--kivo-bg-raised': ['#1C1C1E', '#FFFFFF'],
  '--kivo-bg-overlay': ['oklch(1 0 0 / 4%)', 'oklch(0 0 0 / 3%)'],
  '--kivo-bg-panel': ['#111114', '#F9F9FB'],
  '--kivo-card-bg': ['#1C1C1E', '#FFFFFF'],
  '--kivo-card-border': ['rgba(84, 84, 88, 0.28)', 'rgba(60, 60, 67, 0.12)'],
  '--kivo-txt-primary': ['#F2F2F7', '#1C1C1E'],
  '--kivo-txt-secondary': ['#AEAEB2', '#636366'],
  '--kivo-txt-tertiary': ['#8E8E93', '#8E8E93'],
  '--kivo-txt-disabled': ['rgba(235, 235, 245, 0.22)', 'rgba(60, 60, 67, 0.28)'],
  '--kivo-txt-placeholder': ['rgba(235, 235, 245, 0.30)', 'rgba(60, 60, 67, 0.38)'],
  '--kivo-border-subtle': ['rgba(84, 84, 88, 0.28)', 'rgba(60, 60, 67, 0.12)'],
  '--kivo-border-mid': ['rgba(84, 84, 88, 0.45)', 'rgba(60, 60, 67, 0.18)'],
  '--kivo-border-strong': ['rgba(84, 84, 88, 0.60)', 'rgba(60, 60, 67, 0.28)'],
  '--kivo-divider': ['rgba(84, 84, 88, 0.28)', 'rgba(60, 60, 67, 0.12)'],
  '--kivo-status-done-bg': ['oklch(0.696 0.17 162.48 / 15%)', 'oklch(0.696 0.17 162.48 / 10%)'],
  '--kivo-status-error-bg': ['oklch(0.704 0.191 22.216 / 15%)', 'oklch(0.704 0.191 22.216 / 10%)'],
  '--kivo-status-warning-bg': [
    'oklch(0.828 0.189 84.429 / 15%)',
    'oklch(0.828 0.189 84.429 / 10%)',
  ],
  '--kivo-status-active-bg': [
    'oklch(0.488 0.243 264.376 / 15%)',
    'oklch(0.488 0.243 264.376 / 10%)',
  ],
  '--kivo-interactive-bg': ['rgba(120, 120, 128, 0.24)', 'rgba(120, 120, 128, 0.12)'],
  '--kivo-interactive-bdr': ['rgba(84, 84, 88, 0.28)', 'rgba(60, 60, 67, 0.12)'],
  '--kivo-interactive-fg': ['#F2F2F7', '#1C1C1E'],
  '--kivo-interactive-hover': ['rgba(120, 120, 128, 0.30)', 'rgba(120, 120, 128, 0.16)'],
  '--kivo-interactive-active': ['rgba(120, 120, 128, 0.36)', 'rgba(120, 120, 128, 0.20)'],
  '--kivo-input-bg': ['#1C1C1E', '#FFFFFF'],
  '--kivo-input-bdr': ['rgba(84, 84, 88, 0.45)', 'rgba(60, 60, 67, 0.18)'],
  '--kivo-toggle-off': ['rgba(120, 120, 128, 0.24)', 'rgba(120, 120, 128, 0.12)'],
  '--kivo-toggle-on': ['var(--kivo-agent)', 'var(--kivo-agent)'],
  '--kivo-toggle-knob': ['oklch(1 0 0)', 'oklch(1 0 0)'],
  '--kivo-shadow-sm': ['0 1px 3px oklch(0 0 0 / 30%)', '0 1px 3px oklch(0 0 0 / 8%)'],
  '--kivo-shadow-md': ['0 4px 12px oklch(0 0 0 / 40%)', '0 4px 12px oklch(0 0 0 / 12%)'],
  '--kivo-agent-bg': ['rgba(48, 209, 88, 0.16)', 'rgba(0, 137, 50, 0.10)'],
  '--kivo-status-error-bdr': ['oklch(0.704 0.191 22.216 / 20%)', 'oklch(0.704 0.191 22.216 / 15%)'],
  '--kivo-status-warning-bdr': [
    'oklch(0.828 0.189 84.429 / 20%)',
    'oklch(0.828 0.189 84.429 / 15%)',
  ],
  '--kivo-status-active-bdr': [
    'oklch(0.488 0.243 264.376 / 20%)',
    'oklch(0.488 0.243 264.376 / 15%)',
  ],
};

/** Names that component styles commonly use → the token they stand for. */
const aliases: Readonly<Record<string, string | readonly [dark: string, light: string]>> = {
  '--background': 'var(--kivo-bg-page)',
  '--foreground': 'var(--kivo-txt-primary)',
  '--card': 'var(--kivo-card-bg)',
  '--card-foreground': 'var(--kivo-txt-primary)',
  '--popover': ['var(--kivo-bg-panel)', 'var(--kivo-bg-raised)'],
  '--popover-foreground': 'var(--kivo-txt-primary)',
  '--secondary': 'var(--kivo-bg-panel)',
  '--secondary-foreground': 'var(--kivo-txt-primary)',
  '--muted': 'var(--kivo-bg-panel)',
  '--muted-foreground': 'var(--kivo-txt-secondary)',
  '--accent': ['oklch(0.371 0 0)', 'oklch(0.97 0 0)'],
  '--accent-foreground': 'var(--kivo-txt-primary)',
  '--border': 'var(--kivo-border-subtle)',
  '--input': 'var(--kivo-border-mid)',
  '--destructive-bg': 'var(--kivo-status-error-bg)',
  '--destructive-border': 'var(--kivo-status-error-bdr)',
};

export const DARK_THEME_TOKENS = appearance(0);
export const LIGHT_THEME_TOKENS = appearance(1);

function appearance(index: 0 | 1): Readonly<Record<string, string>> {
  return Object.fromEntries(
    Object.entries({ ...tokens, ...aliases }).map(([name, value]) => [
      name,
      typeof value === 'string' ? value : value[index],
    ]),
  );
}
