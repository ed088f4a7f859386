// A crash dump holds parts of a process's memory, and its environment. Secrets in it are overwritten
// in place, because the format refers to its contents by offset.

/** Quantifiers are bounded or start at a fixed prefix, so that a large dump takes linear time. */
const secretPatterns = [
  /(?<=(?:KEY|TOKEN|SECRET|PASSWORD)=)[!-~]+/g,
  /(?:sk-|key_|eyJ)[\w.-]{20,}/g,
  /(?<=Bearer )[\w.~+/=-]{20,}/g,
  /(?<![\w.-])[\w.-]{2,64}@[\w-]{2,63}(?:\.[a-z]{2,63}){1,4}/g,
];

export function maskDump(dump: Buffer, secrets: readonly string[] = []): Buffer {
  const mask = (text: string, pattern: RegExp | string) =>
    text.replaceAll(pattern, (secret) => '*'.repeat(secret.length));
  const masked = [...secrets, ...secretPatterns].reduce(mask, dump.toString('latin1'));
  return Buffer.from(masked, 'latin1');
}
