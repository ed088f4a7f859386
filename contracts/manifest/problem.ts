/** The message opens with the field's path, by which agents and repair steps find the field. */
export class ManifestValidationError extends Error {
  override name = 'ManifestValidationError';
}

export function refuse(message: string): never {
  throw new ManifestValidationError(message);
}

/** A value as messages show it: compact JSON, "undefined" when there is none. */
export function show(value: unknown): string {
  return JSON.stringify(value) ?? 'undefined';
}

export function isIntegerWithin(value: unknown, lowest: number, highest = Infinity): boolean {
  return Number.isInteger(value) && (value as number) >= lowest && (value as number) <= highest;
}

export function isSha256(value: unknown): value is string {
  return typeof value === 'string' && /^[0-9a-f]{64}$/.test(value);
}
