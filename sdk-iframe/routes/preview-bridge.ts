// A preview is a plain web page, but apps call `kivostrell` as they start. A stand-in lets them show
// their first-run state, and the styles make the preview look like the finished app.
import type { KivoManifestV2 } from '../../contracts/manifest/types.ts';
import { queryEmptyDatabase } from '../../contracts/page-runtime/empty-database.ts';
import { exposeStubBridge } from '../../contracts/page-runtime/stub-bridge.ts';
import {
  generateAccentStyleBlock,
  generateFontStyleBlock,
  generateThemeStyleBlock,
  generateToolkitStyleBlock,
} from '../../contracts/theme/style-blocks.ts';

const otherwise = {
  __error: 'PERMISSION_DENIED',
  message: 'This is not available in the preview',
};

export const buildPreviewElements = (manifest: KivoManifestV2) =>
  [
    `<script>(${exposeStubBridge})(${queryEmptyDatabase}, ${JSON.stringify({ otherwise })});
      (${leaveKeyboardToChat})()</script>`,
    generateFontStyleBlock(),
    generateThemeStyleBlock(),
    generateToolkitStyleBlock(),
    generateAccentStyleBlock(manifest),
  ].join('');

/** The user writes in the chat beside it, and enters the preview by a click. Runs in the page. */
function leaveKeyboardToChat(): void {
  const { focus } = HTMLElement.prototype;
  HTMLElement.prototype.focus = function (options) {
    if (navigator.userActivation.hasBeenActive) focus.call(this, options);
  };
}
