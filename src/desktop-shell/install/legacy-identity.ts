import { BROWSER_KIVOAPP_IDS } from '../../../contracts/browser/app-ids.ts';
import { MAIN_CHAT_APP_ID } from '../../../contracts/engine/vocabulary.ts';
import { toFolderSafeAppId } from '../../../contracts/package/app-id.ts';
import { coexistingId, comparableNames } from '../../../contracts/publish/install-decision.ts';
import { dnaIdOf, type KivoAppEntry } from '../../store/apps/app-entry.ts';

/**
 * The agent of the built-in Browser acts with the user's sign-ins, and the main chat's runs carry an
 * app id too. Neither comes as a single-file package.
 */
const reservedIds: readonly string[] = [...BROWSER_KIVOAPP_IDS, MAIN_CHAT_APP_ID];

/**
 * The id under which a single-file package is installed. Two people may give their apps the same id,
 * so another app is installed beside the one that has it: it would replace that and read its data.
 */
export function resolveLegacyId(
  incoming: Pick<KivoAppEntry, 'package'>,
  findApp: (appId: string) => KivoAppEntry | undefined,
): { id: string; sharesIdWith?: KivoAppEntry } {
  const { manifest } = incoming.package;
  // An app that older versions installed keeps its id.
  const known = findApp(manifest.id);
  const id = known ? manifest.id : toFolderSafeAppId(manifest.id);
  const installed = known ?? findApp(id);
  if (!reservedIds.includes(id) && (!installed || isSameApp(incoming, installed))) return { id };
  return { id: idBeside(incoming, id), ...(installed && { sharesIdWith: installed }) };
}

/** The id for a package that cannot have this one. */
export function idBeside(incoming: Pick<KivoAppEntry, 'package'>, id: string): string {
  const { name } = incoming.package.manifest;
  return coexistingId({ id, lineage: dnaIdOf(incoming) ?? String(comparableNames(name)[0]) });
}

/** Without a lineage on both sides, the names decide. */
function isSameApp(one: Pick<KivoAppEntry, 'package'>, other: KivoAppEntry): boolean {
  const [lineage, otherLineage] = [dnaIdOf(one), dnaIdOf(other)];
  if (lineage && otherLineage) return lineage === otherLineage;
  const otherNames = comparableNames(other.package.manifest.name);
  return comparableNames(one.package.manifest.name).some((name) => otherNames.includes(name));
}
