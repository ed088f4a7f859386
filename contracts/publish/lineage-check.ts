import { isRecord, isText } from '../records.ts';

interface LineageIssue {
  severity: 'warning' | 'error';
  field: string;
  message: string;
}

const uuidV4 = /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/i;
export const isUuidV4 = (value: unknown) => typeof value === 'string' && uuidV4.test(value);

/** Checks the ids that name a package's family, its variant, and the variant it was forked from. */
export function validateLineage(meta: {
  dna_id?: unknown;
  variant_id?: unknown;
  forked_from?: unknown;
}): { valid: boolean; issues: LineageIssue[] } {
  const issues: LineageIssue[] = [];
  const fail = (field: string, problem: string) =>
    issues.push({ severity: 'error', field, message: `${field} ${problem}` });

  for (const field of ['dna_id', 'variant_id'] as const) {
    if ((meta[field] ?? null) === null) {
      const message = `Missing ${field} — legacy app without lineage tracking`;
      issues.push({ severity: 'warning', field, message });
    } else if (!isUuidV4(meta[field])) fail(field, 'must be a valid UUID v4');
  }
  if ((meta.forked_from ?? null) !== null) {
    const { variant_id, package_hash } = isRecord(meta.forked_from) ? meta.forked_from : {};
    const field = 'forked_from.variant_id';
    if (!isText(variant_id)) fail(field, 'is required');
    else if (!isUuidV4(variant_id)) fail(field, 'must be a valid UUID v4');
    if (variant_id && variant_id === meta.variant_id) fail(field, 'cannot equal own variant_id');
    if (package_hash !== undefined && !isText(package_hash)) {
      fail('forked_from.package_hash', 'must be a non-empty string');
    }
  }
  return { valid: issues.every(({ severity }) => severity !== 'error'), issues };
}
