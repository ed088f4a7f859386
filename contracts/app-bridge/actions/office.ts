// Documents that the host keeps for an app, and tickets for speech recognition.
import { z } from 'zod';
import type { ActionDefinitions } from '../action.ts';

const optionalText = z.string().optional();
const ofSession = z.object({ sessionId: z.string() });
const snapshot = z.object({
  snapshotId: z.string(),
  label: z.string(),
  version: z.number(),
  createdAt: z.string(),
});
const session = z.looseObject({
  sessionId: z.string(),
  name: z.string(),
  documentType: z.enum(['word', 'cell', 'slide', 'pdf', 'unknown']),
  status: z.enum(['ready', 'pdf-ready', 'unsupported']),
  version: z.number(),
  size: z.number(),
  workspacePath: z.string(),
  snapshots: z.array(snapshot),
});

const engineAction = (description: string) => ({
  description,
  payload: z.object({}),
  reply: z.looseObject({}),
});
const disabledAction = {
  description: "Always fails: the app's agent reads and edits text.",
  payload: z.object({}),
  reply: z.never(),
};

export const officeActions = {
  'office.createSession': {
    description:
      "Opens a private working copy of a document, from `base64` (100 MB) or a picked `sourcePath`. The app's agent can edit a .docx if the app exports the tools `getCurrentDocumentSnapshot`, which answers `{ ok, data: { activeDocument: { originalPath: workspacePath } } }`, and `reloadActiveDocumentFromSource`, which receives `contentBase64`.",
    payload: z.object({
      name: optionalText,
      fileType: optionalText,
      mimeType: optionalText,
      base64: optionalText,
      sourcePath: optionalText,
    }),
    reply: session,
  },
  'office.getSession': {
    description: 'Describes a session; null if there is none. Sessions end with the program.',
    payload: ofSession,
    reply: session.nullable(),
  },
  'office.exportSession': {
    description: 'Returns the working copy.',
    payload: ofSession,
    reply: z.object({
      name: z.string(),
      mimeType: z.string(),
      base64: z.string(),
      size: z.number(),
      version: z.number(),
    }),
  },
  'office.snapshotSession': {
    description: 'Saves a snapshot of the working copy. The newest 20 are kept.',
    payload: ofSession.extend({ label: optionalText }),
    reply: snapshot.extend({ path: z.string() }),
  },
  'office.restoreSession': {
    description: 'Replaces the working copy with a snapshot.',
    payload: ofSession.extend({ snapshotId: z.string() }),
    reply: session,
  },
  'office.replaceSessionFile': {
    description: 'Takes a snapshot, then replaces the working copy with a picked file.',
    payload: ofSession.extend({ sourcePath: z.string() }),
    reply: session,
  },
  'office.disposeSession': {
    description: 'Closes a session and deletes its working copy.',
    payload: ofSession,
    reply: z.object({ ok: z.literal(true), disposed: z.boolean() }),
  },
  'office.start': engineAction('Reports that the editing engine is available.'),
  'office.health': engineAction('Reports the engine and the number of open sessions.'),
  'office.refreshEngineStatus': engineAction('Reports the engine as ready.'),
  'office.installEngine': engineAction('Reports the engine as ready, and downloads nothing.'),
  'office.pauseInstall': engineAction('Reports that no download is running.'),
  'office.getDocText': disabledAction,
  'office.replaceDocText': disabledAction,
} satisfies ActionDefinitions;

export const speechActions = {
  'media.asr.ticket': {
    description:
      'Returns a signed WebSocket address of the speech-recognition service, at most 30 a minute. Most desktops have no such service and answer `NOT_CONFIGURED`.',
    payload: z.object({ path: optionalText }),
    reply: z.union([
      z.object({ url: z.string() }),
      z.object({
        __error: z.enum(['INVALID_ARGS', 'INVALID_PATH', 'NOT_CONFIGURED', 'RATE_LIMITED']),
        message: z.string(),
        retryAfterMs: z.number().optional(),
      }),
    ]),
    needs: ['microphone', 'media_capture'],
  },
} satisfies ActionDefinitions;
