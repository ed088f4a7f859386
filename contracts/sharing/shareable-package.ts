import { escapeHtml } from '../escape-html.ts';
import { type ConfigurablePackage, hasDefault, type KivoConfigField } from './setup.ts';

interface ShareOptions {
  stripConfigValues?: boolean;
  includeHistory?: boolean;
  /** Wins over `stripConfigValues`. */
  includeConfig?: boolean;
}

/** Replacing a shorter value would also hit unrelated text. */
const minSecretLength = 4;

/** The copy of a package that may leave the user's machine. */
export function createShareablePackage<Package extends ConfigurablePackage>(
  original: Package,
  { stripConfigValues = true, includeHistory = false, includeConfig = false }: ShareOptions = {},
): Package {
  const pkg: Package = JSON.parse(JSON.stringify(original));
  const fields = pkg.setup?.config_fields ?? [];
  if (stripConfigValues && !includeConfig) {
    if (pkg.html) pkg.html = restorePlaceholders(pkg.html, fields);
    for (const field of fields) delete field.default;
  }
  delete pkg.meta?.package_hash;
  delete pkg.meta?.component_hashes;
  delete pkg.meta?.built_at;
  delete pkg.prompt?.seed_hash;
  if (!includeHistory) delete pkg.prompt?.history;
  return pkg;
}

function restorePlaceholders(html: string, fields: readonly KivoConfigField[]): string {
  const secrets = fields
    .filter((field) => field.sensitive && hasDefault(field))
    .map((field) => ({ placeholder: `{{${field.key}}}`, value: String(field.default) }))
    .filter(({ value }) => value.length >= minSecretLength)
    // Longest first: one secret may contain another.
    .sort((a, b) => b.value.length - a.value.length);
  let result = html;
  for (const { placeholder, value } of secrets) {
    for (const form of new Set([escapeHtml(value), value])) {
      result = result.replaceAll(form, () => placeholder);
    }
  }
  return result;
}
