// Adds to an app's entry page what every app page gets: the content security policy, fonts, theme,
// state runtime, and the libraries that the manifest names.
import { buildAppCspMeta } from '../../contracts/page-runtime/page-policy.ts';
import { placeInHead } from '../../contracts/page-runtime/place-in-head.ts';
import { stripReservedIdentifiers } from '../../contracts/page-runtime/reserved-identifiers.ts';
import { generateRuntimeScriptBlock } from '../../contracts/page-runtime/state-runtime.ts';
import {
  generateCustomLibScriptTags,
  generateSharedLibScriptTags,
} from '../../contracts/shared-libs/script-tags.ts';
import { validateSharedLibs } from '../../contracts/shared-libs/validate-shared-libs.ts';
import {
  generateAccentStyleBlock,
  generateFontStyleBlock,
  generateThemeStyleBlock,
  generateToolkitStyleBlock,
} from '../../contracts/theme/style-blocks.ts';
import { findCustomLibrary } from '../host-services/custom-libraries.ts';
import { consoleLimitScript } from './console-limit.ts';
import { buildStayOnPageScript, type NetworkRights } from './network-policy.ts';
import { readServedManifest } from './served-folder.ts';

/** What a host that cannot run scripts in the page puts before and after the common elements. */
export interface HostElements {
  first: string;
  last: string;
}

/** `appFolder` is the copy that the page comes from. */
export async function assembleAppHtml(
  html: string,
  appFolder: string,
  { network, host }: { network?: NetworkRights; host?: HostElements | undefined } = {},
): Promise<string> {
  const manifest = readServedManifest(appFolder) ?? {};
  const elements = [
    buildAppCspMeta(),
    ...(network?.isOff ? [buildStayOnPageScript(network)] : []),
    ...(host ? [host.first] : []),
    generateFontStyleBlock(),
    generateThemeStyleBlock(),
    generateToolkitStyleBlock(),
    generateAccentStyleBlock(manifest),
    consoleLimitScript,
    generateRuntimeScriptBlock(),
    ...(await loadLibraries(html, appFolder, manifest.shared_libs)),
    ...(host ? [host.last] : []),
  ];
  return placeInHead(stripReservedIdentifiers(html), joinOnOneLine(elements));
}

/**
 * Added lines would shift the line numbers of the page's own errors. U+2028 ends a line for
 * JavaScript, but the browser doesn't count it as a line of the page.
 */
function joinOnOneLine(elements: string[]): string {
  return elements
    .join('\n')
    .replace(/<script.*?<\/script>|\n/gs, (part) =>
      part === '\n' ? ' ' : part.replaceAll('\n', '\u2028'),
    );
}

async function loadLibraries(html: string, appFolder: string, named: unknown): Promise<string[]> {
  const { resolved, custom, unknown, errors } = validateSharedLibs(named ?? []);
  for (const problem of [...unknown.map((id) => `there is no library ${id}`), ...errors]) {
    console.warn(`[app-content] ${appFolder}: ${problem}`);
  }
  // Pages from older versions have their libraries inlined.
  const missing = resolved.filter(({ id }) => !html.includes(`/* shared_lib: ${id} v`));
  const cached = await Promise.all(
    custom.map(async (library) => ({ ...library, fileName: await findCustomLibrary(library) })),
  );
  return [
    ...generateSharedLibScriptTags(missing.map(({ id }) => id)),
    ...generateCustomLibScriptTags(cached),
  ];
}
