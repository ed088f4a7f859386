class CanonicalJsonError extends Error {}

/**
 * Serializes a value with sorted keys, so that equal values hash equally. Array elements that JSON
 * cannot represent become null.
 */
export function canonicalJson(value: unknown): string {
  if (value === undefined) {
    throw new CanonicalJsonError('top-level undefined is not JSON-serialisable');
  }
  if (isLeftOut(value)) throw new CanonicalJsonError(`unsupported value type: ${typeof value}`);
  return write(value, new Set());
}

function write(value: unknown, path: Set<object>): string {
  if (typeof value === 'bigint') throw new CanonicalJsonError('bigint is not JSON-serialisable');
  if (typeof value === 'number' && !Number.isFinite(value)) {
    throw new CanonicalJsonError(`non-finite number: ${value}`);
  }
  if (typeof value !== 'object' || value === null) return JSON.stringify(value);
  if (path.has(value)) throw new CanonicalJsonError('circular reference');
  path.add(value);
  const text = Array.isArray(value)
    ? `[${Array.from(value, (element) => write(isLeftOut(element) ? null : element, path)).join(',')}]`
    : `{${writeMembers(value as Record<string, unknown>, path)}}`;
  path.delete(value);
  return text;
}

function writeMembers(record: Record<string, unknown>, path: Set<object>): string {
  return Object.keys(record)
    .sort()
    .filter((key) => !isLeftOut(record[key]))
    .map((key) => `${JSON.stringify(key)}:${write(record[key], path)}`)
    .join(',');
}

function isLeftOut(value: unknown): boolean {
  return ['undefined', 'function', 'symbol'].includes(typeof value);
}
