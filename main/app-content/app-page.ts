// Adds to an app's entry page what every app page gets: the content security policy, fonts, theme,
// state runtime, and the libraries that the manifest names.
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { buildAppCspMeta } from '../../contracts/page-runtime/page-policy.ts';
import { placeInHead } from '../../contracts/page-runtime/place-in-head.ts';
import { stripReservedIdentifiers } from '../../contracts/page-runtime/reserved-identifiers.ts';
import { generateRuntimeScriptBlock } from '../../contracts/page-runtime/state-runtime.ts';
import { isRecord } from '../../contracts/records.ts';
import {
  generateCustomLibScriptTags,
  generateSharedLibScriptTags,
} from '../../contracts/shared-libs/script-tags.ts';
import { validateSharedLibs } from '../../contracts/shared-libs/validate-shared-libs.ts';
import {
  generateFontStyleBlock,
  generateThemeStyleBlock,
  generateToolkitStyleBlock,
} from '../../contracts/theme/style-blocks.ts';
import { isCustomLibraryIntact } from '../host-services/custom-libraries.ts';
import { consoleLimitScript } from './console-limit.ts';

/** `appFolder` is the copy that the page comes from. */
export async function assembleAppHtml(html: string, appFolder: string): Promise<string> {
  const elements = [
    buildAppCspMeta(),
    generateFontStyleBlock(),
    generateThemeStyleBlock(),
    generateToolkitStyleBlock(),
    consoleLimitScript,
    generateRuntimeScriptBlock(),
    ...(await loadLibraries(html, appFolder)),
  ];
  return placeInHead(stripReservedIdentifiers(html), `\n${elements.join('\n')}\n`);
}

async function loadLibraries(html: string, appFolder: string): Promise<string[]> {
  const { resolved, custom, unknown, errors } = validateSharedLibs(await readSharedLibs(appFolder));
  for (const problem of [...unknown.map((id) => `there is no library ${id}`), ...errors]) {
    console.warn(`[app-content] ${appFolder}: ${problem}`);
  }
  // Pages from older versions have their libraries inlined.
  const missing = resolved.filter(({ id }) => !html.includes(`/* shared_lib: ${id} v`));
  const intact = await Promise.all(custom.map(isCustomLibraryIntact));
  return [
    ...generateSharedLibScriptTags(missing.map(({ id }) => id)),
    ...generateCustomLibScriptTags(custom.filter((_, index) => intact[index])),
  ];
}

async function readSharedLibs(appFolder: string): Promise<unknown> {
  for (const name of ['manifest.json', 'manifest.v2.json']) {
    try {
      const manifest: unknown = JSON.parse(await readFile(join(appFolder, name), 'utf8'));
      if (isRecord(manifest) && manifest.shared_libs !== undefined) return manifest.shared_libs;
    } catch {
      // An app without a readable manifest has no libraries.
    }
  }
  return [];
}
