// Keeps the bus's registry in step with the installed apps.
import type { A2ARegisteredParticipant } from '../../../contracts/a2a/records.ts';
import type { SupportedLocale } from '../../../contracts/locales.ts';
import { toEngineLocale } from '../../../contracts/locales.ts';
import { isSkillFile, readAgentSettings } from '../../../contracts/manifest/app-agent.ts';
import type { KivoAppEntry } from '../../store/apps/app-entry.ts';
import { useAppStore } from '../../store/apps/app-store.ts';
import { useUIStore } from '../../store/ui/ui-store.ts';
import { useMountedApps } from '../main-panel/mounted-apps.ts';
import { syncA2AParticipants } from './a2a-client.ts';
import { mentionOptionOf } from './mention-resolver.ts';

const MAX_SUMMARY_LENGTH = 200;
/** How much of a paragraph is read: removing the markup takes quadratic time on hostile text. */
const MAX_PARAGRAPH_LENGTH = 4000;

export function keepParticipantsInSync(): void {
  let lastInputs: unknown[] = [];
  // An empty list at start-up may only mean that the scan of the disk is still under way.
  let lastSent = '[]';
  const sync = () => {
    const inputs = [
      useAppStore.getState().apps,
      useMountedApps.getState().mountedAppIds,
      toEngineLocale(useUIStore.getState().locale),
    ] as const;
    if (inputs.every((input, index) => input === lastInputs[index])) return;
    lastInputs = [...inputs];
    const entries = participantEntriesFromApps(...inputs);
    const serialized = JSON.stringify(entries);
    if (serialized === lastSent) return;
    lastSent = serialized;
    syncA2AParticipants(entries).catch((error) => console.warn('[a2a] sync failed:', error));
  };
  for (const store of [useAppStore, useMountedApps, useUIStore]) store.subscribe(sync);
  sync();
}

function participantEntriesFromApps(
  apps: readonly KivoAppEntry[],
  mountedAppIds: readonly string[],
  locale: SupportedLocale,
): A2ARegisteredParticipant[] {
  return apps.map((app) => {
    const { id, participant, aliases, disabled } = mentionOptionOf(app, locale);
    const capability = summarizeAgentSkill(readAgentSettings(app.package.manifest).skill);
    return {
      participant,
      aliases,
      runtimeOwner: disabled ? 'none' : 'platform',
      mounted: mountedAppIds.includes(id),
      ...(capability && { capability }),
    };
  });
}

/** The first paragraph of a Markdown skill as one plain line; without one, its heading. */
export function summarizeAgentSkill(skill = ''): string | undefined {
  if (isSkillFile(skill)) return undefined;
  const text = skill.replace(/^```[\s\S]*?(^```.*$|(?![\s\S]))/gm, '');
  const heading = /^#+(.*)$/gm;
  const paragraphs = text.replace(heading, '').split(/\n\s*\n/);
  const summary = (paragraphs.find((one) => one.trim()) ?? heading.exec(text)?.[1] ?? '')
    .trim()
    .slice(0, MAX_PARAGRAPH_LENGTH)
    .replace(/\[([^[\]]*)\]\([^)]{0,300}\)/g, '$1')
    .replace(/[*`]|\b_+|_+\b/g, '')
    .replace(/\s+/g, ' ')
    .trim();
  if (summary.length > MAX_SUMMARY_LENGTH) return `${summary.slice(0, MAX_SUMMARY_LENGTH)}…`;
  return summary || undefined;
}
