// A short digest of the host's key, with which a visitor can tell it from an impostor's.
import { blake2b } from '@noble/hashes/blake2.js';

const COMMITMENT_PREFIX_LEN = 8;

class PkHostCommitmentMismatchError extends Error {
  override name = 'PkHostCommitmentMismatchError';
  expected: string;
  actual: string;
  constructor(expected: string, actual: string) {
    super(`pk_host commitment mismatch: expected ${expected}, got ${actual}`);
    this.expected = expected;
    this.actual = actual;
  }
}

/** Eleven base64url characters. */
export function derivePkHostCommitment(publicKey: Uint8Array): string {
  const prefix = blake2b(publicKey).subarray(0, COMMITMENT_PREFIX_LEN);
  const base64 = btoa(String.fromCharCode(...prefix));
  return base64.replace(/\+/g, '-').replace(/\//g, '_').replace(/=/g, '');
}

/** Throws on any mismatch; the caller must then give up the channel. */
export function verifyPkHostCommitment(publicKey: Uint8Array, expected: string): void {
  const actual = derivePkHostCommitment(publicKey);
  if (actual === expected) return;
  throw new PkHostCommitmentMismatchError(expected, describeMalformed(expected) ?? actual);
}

function describeMalformed(commitment: string): string | undefined {
  const padded = commitment.padEnd(Math.ceil(commitment.length / 4) * 4, '=');
  try {
    // Unlike Buffer, `atob` refuses what is not base64.
    const { length } = atob(padded.replace(/-/g, '+').replace(/_/g, '/'));
    return length === COMMITMENT_PREFIX_LEN ? undefined : `(expected 8 bytes, got ${length})`;
  } catch {
    return '(invalid base64url input)';
  }
}
