// What a package says about itself. None of these fields is validated at install.
import { declaredCapabilities } from '../../../contracts/capabilities/legacy-permissions.ts';
import { resolveLocalizedString, toEngineLocale } from '../../../contracts/locales.ts';
import { listOf, recordOf } from '../../../contracts/records.ts';
import type { Locale } from '../../../contracts/texts/translator.ts';
import { appIdOf, appNameOf, type KivoAppEntry } from '../../store/apps/app-entry.ts';

const RELATIONS = ['derived', 'ported', 'inspired'] as const;

export function readAppInfo(app: KivoAppEntry, locale: Locale) {
  const { manifest } = app.package;
  const text = (value: unknown) => resolveLocalizedString(value, toEngineLocale(locale));
  const about = recordOf(manifest.about);
  const origin = recordOf(app.package.attribution ?? manifest.attribution);
  const links = (['homepage', 'repository'] as const).flatMap((kind) => {
    const url = toWebUrl(about[kind] ?? manifest[kind]);
    return url ? [{ kind, url }] : [];
  });
  return {
    appId: appIdOf(app),
    name: appNameOf(app, locale),
    version: text(manifest.version) || '1.0.0',
    author: text(recordOf(manifest.author).name ?? manifest.author),
    description: text(manifest.description),
    summary: text(about.summary),
    highlights: [...new Set(listOf(about.highlights).map(text))].filter(Boolean),
    capabilities: [...new Set(declaredCapabilities(manifest))],
    links,
    origin: text(origin.name) && {
      relation: RELATIONS.find((relation) => relation === origin.relation) ?? 'derived',
      name: text(origin.name),
      url: toWebUrl(origin.url),
    },
  };
}

/** Other schemes would let a package open local files and programs. */
function toWebUrl(value: unknown): string | undefined {
  const url = typeof value === 'string' ? URL.parse(value) : null;
  return url && /^https?:$/.test(url.protocol) ? url.href : undefined;
}
