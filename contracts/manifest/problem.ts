/** The message starts with the field's path, which agents and repair steps use to locate it. */
export class ManifestValidationError extends Error {
  override name = 'ManifestValidationError';
}

export function refuse(message: string): never {
  throw new ManifestValidationError(message);
}

/** Formats a value for error messages: compact JSON, or "undefined". */
export function show(value: unknown): string {
  return JSON.stringify(value) ?? 'undefined';
}

export function isIntegerWithin(value: unknown, lowest: number, highest = Infinity): boolean {
  return Number.isInteger(value) && (value as number) >= lowest && (value as number) <= highest;
}

export function isSha256(value: unknown): value is string {
  return typeof value === 'string' && /^[0-9a-f]{64}$/.test(value);
}
