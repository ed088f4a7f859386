import { mkdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { atomicWrite } from '@kivostrell/node-kit/atomic-write';
import type { PrivacyConsent } from '../../contracts/ipc/host-services.ts';
import { getUserDataDir } from '../core/paths.ts';

/** The version of the privacy terms. Increase it when they change. */
const termsVersion = 1;
const getFile = () => join(getUserDataDir(), 'privacy-consent.json');

export async function readPrivacyConsent(): Promise<PrivacyConsent> {
  try {
    const { accepted, acceptedAt, version } = JSON.parse(await readFile(getFile(), 'utf8'));
    // Older files hold the version as a string.
    const consent = { accepted: true, acceptedAt, version: Number(version) || termsVersion };
    return accepted === true ? consent : { accepted: false };
  } catch {
    return { accepted: false };
  }
}

export async function acceptPrivacyTerms(acceptedAt?: string): Promise<Required<PrivacyConsent>> {
  const time =
    typeof acceptedAt === 'string' && acceptedAt !== '' ? acceptedAt : new Date().toISOString();
  const consent = { accepted: true, acceptedAt: time, version: termsVersion };
  await mkdir(getUserDataDir(), { recursive: true });
  await atomicWrite(getFile(), JSON.stringify(consent));
  return consent;
}
