// Fills in the name, icon and colour that a manifest lacks from the app's own files.
import { readFileSync, statSync } from 'node:fs';
import { isRecord, isText } from '../../contracts/records.ts';
import { resolveInside } from '../app-home/app-paths.ts';

type Manifest = Record<string, unknown>;

/** Icons travel with every listing and are stored by the shell. */
const maxIconBytes = 128 * 1024;

export function backfillManifest(manifest: Manifest, folder: string, pagePath: string): Manifest {
  const icon = isRecord(manifest.icon) ? manifest.icon : {};
  const hasInlineIcon = isText(manifest.icon_svg) && manifest.icon_svg.trim() !== '';
  const page = manifest.name && manifest.color ? '' : (readText(pagePath) ?? '');
  const name = manifest.name || /<title[^>]*(?:>([^<]*)|$)/i.exec(page)?.[1]?.trim();
  const color = manifest.color || findAccentColor(page) || (isText(icon.color) && icon.color);
  const icon_svg = !hasInlineIcon && isText(icon.svg) && readIcon(folder, icon.svg);
  return {
    ...manifest,
    ...(name ? { name } : {}),
    ...(color ? { color } : {}),
    ...(icon_svg && { icon_svg }),
  };
}

/** `--app-accent`, else the page's own `--<prefix>-accent`. The shell's theme token doesn't count. */
function findAccentColor(page: string): string | undefined {
  const declarations = page.matchAll(/--([\w-]{1,64})-accent\s*:\s*(#(?:[\da-f]{3}){1,2})\b/gi);
  const accents = [...declarations].filter(([, prefix = '']) => !/^kivo$|(?:^|-)on$/.test(prefix));
  return (accents.find(([, prefix]) => prefix === 'app') ?? accents[0])?.[2]?.toUpperCase();
}

function readIcon(folder: string, relativePath: string): string | undefined {
  const path = resolveInside(folder, relativePath);
  return path && readText(path, maxIconBytes)?.trim();
}

function readText(path: string, maxBytes = Number.POSITIVE_INFINITY): string | undefined {
  try {
    return statSync(path).size <= maxBytes ? readFileSync(path, 'utf8') : undefined;
  } catch {
    return undefined;
  }
}
