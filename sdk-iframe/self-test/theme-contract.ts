// Reports whether an entry page supports both light and dark mode. That is optional, and never blocks.

export interface ThemeContractReport {
  /** Null when there was no page to check. */
  ok: true | null;
  checked: boolean;
  hasColorScheme: boolean;
  hasModeStrategy: boolean;
  blockers: never[];
}

const modeStrategies = [
  /@media\s*\(\s*prefers-color-scheme\s*:\s*(?:dark|light)\s*\)/i,
  /\[\s*data-theme\s*[*^$|~]?=\s*["']?(?:dark|light)["']?\s*\]/i,
  /data-theme\s*=\s*["'](?:dark|light)["']/i,
  /(?<![\w-])\.(?:dark|light)(?![\w-])/i,
];

export function inspectThemeContract(entryHtml: string | null): ThemeContractReport {
  const html = entryHtml ?? '';
  const checked = html.trim() !== '';
  return {
    ok: checked || null,
    checked,
    hasColorScheme: /color-scheme\s*:\s*(?:light\s+dark|dark\s+light)/i.test(html),
    hasModeStrategy: modeStrategies.some((pattern) => pattern.test(html)),
    blockers: [],
  };
}
