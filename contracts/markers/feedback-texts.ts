// Feedback that the desktop sends to the agent when a marker or a delivery is invalid.
import type { FeedbackCode } from './agent-markers.ts';
import type { AppPackageExtraction } from './app-package.ts';

/** "{appId}", "{op}" and "{detail}" are filled by `fillFeedbackText`. */
const APP_READY_FEEDBACK_TEXTS: Readonly<Record<FeedbackCode, string>> = {
  file_not_found:
    '[System] You sent KIVO_APP_READY for app "{appId}" but the files were not found at `apps/{appId}/`. Please verify you saved both `kivo.json` and `index.html` to the correct path, then notify again.',
  json_parse_error:
    '[System] The file `apps/{appId}/kivo.json` could not be parsed as valid JSON. Error: {detail}. Please fix the JSON syntax and save again.',
  html_empty:
    '[System] The file `apps/{appId}/index.html` exists but is empty (0 bytes). Please write the complete HTML content and save again.',
  schema_invalid:
    '[System] The file `apps/{appId}/kivo.json` is valid JSON but missing required fields. {detail}. Please ensure manifest and prompt sections are complete.',
  task_timeout:
    '[System] No response received for the task on app "{appId}" within the expected time. Are you still working on it? If so, please send KIVO_STEP. If finished, send KIVO_APP_READY.',
  task_ack_missing:
    '[System] You appear to be working but did not send KIVO_STEP for app "{appId}". Please confirm receipt with <!--KIVO_STEP:{"appId":"{appId}","op":"{op}","status":"received"}-->.',
  hash_mismatch:
    '[System] The contentHash in your KIVO_APP_READY notification does not match the actual `apps/{appId}/index.html` file. The file may have changed after notification. Please verify and re-notify if needed.',
  validation_failed:
    '[System] Your app "{appId}" failed engine validation. See the detailed feedback below and fix the listed issues. After fixing, save files and notify with <!--KIVO_APP_READY:{"appId":"{appId}","op":"comply"}-->.',
  content_unchanged:
    '[System] You sent KIVO_APP_READY for app "{appId}" but the file content has not changed (same contentHash). Please verify your changes were actually saved to `apps/{appId}/index.html`, then re-send KIVO_APP_READY.',
  // For these two codes the caller supplies the whole message.
  sandbox_violations: '',
  sandbox_review: '',
  sync_failed:
    '[System] File sync between client and workspace has failed after multiple attempts for app "{appId}". Please package your app as a .kivo JSON object (containing manifest + html fields) and output it directly in this chat message so the user can install manually.',
};

export function fillFeedbackText(
  code: FeedbackCode,
  values: { appId: string; op?: string; detail?: string },
): string {
  const filled: Record<string, string> = { op: '', detail: '', ...values };
  return APP_READY_FEEDBACK_TEXTS[code].replace(
    /\{(appId|op|detail)\}/g,
    (_, name: string) => filled[name] ?? '',
  );
}

/** For an agent that produced an app but neither saved nor announced it. */
export const MISSING_APP_READY_REMINDER =
  '[System] You generated app content but did not save it to workspace files or include the KIVO_APP_READY notification. Please save your app to the v2 workspace files `apps/{appId}/manifest.json` (schema_version 2) + `apps/{appId}/index.html` + `apps/{appId}/handlers.json` + `apps/{appId}/icons/icon.svg`, then include `<!--KIVO_APP_READY:{"appId":"...","op":"...","contentHash":"...","files":["manifest.json","index.html","handlers.json","icons/icon.svg"]}-->` in your response.';

export function buildOutputFormatErrorPrompt(extraction: AppPackageExtraction): string {
  return [
    '[System — Output Format Error]',
    '',
    'Your response did not contain a valid KivoAppPackage.',
    ...(extraction.error ? [`Error: ${extraction.error}`] : []),
    '',
    '## Expected Workflow',
    'Save your app to workspace files:',
    '- `apps/{appId}/kivo.json` — manifest + prompt + setup (no html field)',
    '- `apps/{appId}/index.html` — complete self-contained HTML',
    '',
    'Then notify by including this marker in your response:',
    '```',
    '<!--KIVO_APP_READY:{"appId":"...","op":"create"}-->',
    '```',
    '',
    'Please save the files and include the KIVO_APP_READY notification.',
  ].join('\n');
}
