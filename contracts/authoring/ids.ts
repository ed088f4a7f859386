const idPattern = /^(?!\.{1,2}$)[A-Za-z0-9._-]+$/;

/** Whether an app id or a run id can be used as a folder name as it is. */
export function isSafeId(value: unknown): value is string {
  return typeof value === 'string' && idPattern.test(value);
}
