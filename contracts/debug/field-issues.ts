export interface FieldIssue {
  /** A path such as `ref.sha256` or `nextActions[0]`; `<root>` for the record itself. */
  field: string;
  reason: string;
}

export const NOT_AN_OBJECT: FieldIssue = { field: '<root>', reason: 'must be a non-null object' };

export const issueUnless = (isValid: boolean, field: string, reason: string): FieldIssue[] =>
  isValid ? [] : [{ field, reason }];

export const requireText = (field: string, value: unknown) =>
  issueUnless(typeof value === 'string' && value !== '', field, 'must be a non-empty string');

export const isNonNegative = (value: unknown): value is number =>
  typeof value === 'number' && Number.isFinite(value) && value >= 0;

/** For an optional text with a limit in UTF-8 bytes. */
export function limitBytes(field: string, value: unknown, maxBytes: number, capName: string) {
  if (value === undefined) return [];
  if (typeof value !== 'string') return [{ field, reason: 'must be a string when present' }];
  const bytes = new TextEncoder().encode(value).length;
  return issueUnless(bytes <= maxBytes, field, `exceeds ${capName} (${bytes} > ${maxBytes} bytes)`);
}

export function throwOnIssues(recordName: string, issues: FieldIssue[]): void {
  if (issues.length === 0) return;
  const lines = issues.map(({ field, reason }) => `  - ${field}: ${reason}`);
  throw new Error([`Invalid ${recordName}:`, ...lines].join('\n'));
}
