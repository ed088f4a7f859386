import type { HostOwnedToolProvider } from '@kivostrell/agent-sdk/host';
import { lazy } from '../core/lazy.ts';

/** An app that has this tool gets the current-document tools. */
export const SNAPSHOT_TOOL = 'getCurrentDocumentSnapshot';

export const APP_CURRENT_DOCUMENT_HOST_TOOL_CONTEXT = `The host gives you three tools for the .docx that is open in this app. They change the file, keep its formatting, make a backup and reload it in the app.
- getCurrentDocumentText: read the document first, and copy the texts to replace from its answer.
- applyCurrentDocumentTextReplacements: for translations, corrections and rewording. Send many replacements in one call.
- insertImageAfterCurrentDocumentText: for images.
Never rewrite the document's XML or run scripts on it.`;

const tools = lazy(() => import('./document-tools.ts'));

export const appCurrentDocumentHostTools: HostOwnedToolProvider = async (
  session,
  { hasSessionTool },
) => (hasSessionTool(SNAPSHOT_TOOL) ? (await tools.load()).createDocumentTools(session) : []);
