// What the user has put into the screens of new apps and not sent yet. It outlives those screens.
import { create } from 'zustand';
import { readPreference, writePreference } from '../ui/preferences.ts';
import type { PromptAttachment } from './create-session.ts';

interface DraftInput {
  text: string;
  /** Gone after a restart: uploaded files are deleted within a day. */
  attachments: readonly PromptAttachment[];
  /** Files that could not be uploaded. */
  failedNames: readonly string[];
  uploadCount: number;
}

const keyOf = (appId: string) => `kivostrell_draft_text:${appId}`;

const useInputs = create<Record<string, DraftInput>>(() => ({}));

export const useDraftInput = (appId: string): DraftInput =>
  useInputs((inputs) => inputs[appId]) ?? readDraftInput(appId);

export function readDraftInput(appId: string): DraftInput {
  const known = useInputs.getState()[appId];
  if (known) return known;
  const text = readPreference(keyOf(appId)) ?? '';
  return { text, attachments: [], failedNames: [], uploadCount: 0 };
}

export function changeDraftInput(
  appId: string,
  change: (input: DraftInput) => Partial<DraftInput>,
): void {
  const input = readDraftInput(appId);
  const next = { ...input, ...change(input) };
  useInputs.setState({ [appId]: next });
  if (next.text !== input.text) writePreference(keyOf(appId), next.text || null);
}

const unsentKeyOf = (appId: string) => `kivostrell_unsent_text:${appId}`;

/** The unsent text of an app's builder chat, whose own copy is lost when the server gets another port. */
export const readUnsentText = (appId: string) => readPreference(unsentKeyOf(appId)) ?? undefined;

export const saveUnsentText = (appId: string, text: string) =>
  writePreference(unsentKeyOf(appId), text || null);

export function forgetDraftInput(appId: string): void {
  saveUnsentText(appId, '');
  useInputs.setState(({ [appId]: _sent, ...others }) => others, true);
  writePreference(keyOf(appId), null);
}
