// Describes declared capabilities for reviews and consents.
import { ownValue } from '../records.ts';
import type { Locale } from '../texts/translator.ts';
import { toCapabilityName } from './legacy-permissions.ts';
import { type CapabilityTier, capabilityRecords, siteCapabilityRecords } from './records.ts';

/** A declared capability, looked up in the registry. */
export interface ResolvedCap {
  id: string;
  /** The id itself for an unknown capability. */
  title: string;
  description: string;
  tier: CapabilityTier | 'unknown';
  auditRequired: boolean;
  /** The user must grant it on its own, never together with others. */
  preventBatchGrant?: true;
  confirmRationale?: string;
  knownByEngine: boolean;
}

/** Whether a declaration alone doesn't give the capability. */
export function waitsForAnswer(declared: string): boolean {
  const asks = ownValue(capabilityRecords, toCapabilityName(declared))?.asks;
  return asks === 'install' || asks === 'use';
}

/** The capabilities that decide which servers a page may reach by itself. */
export const networkCapabilities = [
  ...['network', 'host.network.fetch', 'local_network', 'lan_network'],
  ...['webrtc_lan', 'webrtc_screen'],
];

/** Whether an app that declares these can show texts from the internet, which others have written. */
export const canLoadTexts = (declared: readonly string[]): boolean =>
  declared
    .map(toCapabilityName)
    .some((name) => networkCapabilities.includes(name) || name.startsWith('connector.'));

/** Whether the declaration alone opens something of the user's own, such as their microphone. */
export function opensByDeclaration(declared: string): boolean {
  const record = ownValue(capabilityRecords, toCapabilityName(declared));
  return record?.tier === 'prompt' && !record.asks && !record.isUnchecked;
}

/** What the app wants, to continue a sentence such as "Allow it to …". */
export function describeRequest(id: string, locale: Locale): string {
  return lowerFirst(resolveCapability(id, locale).description);
}

const lowerFirst = (text: string) => text.charAt(0).toLowerCase() + text.slice(1);

export function resolveCapability(id: string, locale: Locale = 'en'): ResolvedCap {
  const name = toCapabilityName(id);
  const record = ownValue(capabilityRecords, name) ?? ownValue(siteCapabilityRecords, name);
  if (!record) {
    const description = '(unknown capability — not in engine registry)';
    return {
      ...{ id, title: id, description, tier: 'unknown' },
      ...{ auditRequired: false, knownByEngine: false },
    };
  }
  const { tier, asks } = record;
  const [title, description] = [record.title, record.description].map(
    (text) => text[locale === 'zh' ? 1 : 0],
  ) as [string, string];
  const resolved = { id, title, description, tier, auditRequired: tier !== 'auto' };
  if (asks !== 'install') return { ...resolved, knownByEngine: true };
  const confirmRationale =
    locale === 'zh' ? `此应用可以${description}。` : `The app can ${lowerFirst(description)}.`;
  return { ...resolved, preventBatchGrant: true, confirmRationale, knownByEngine: true };
}
