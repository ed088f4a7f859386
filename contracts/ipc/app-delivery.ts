// What the shell asks after the agent has announced an app: patch it, check it, accept it.
import type { EditOperationResult } from '../edit-patch/apply.ts';
import type { EditPatchV2 } from '../edit-patch/multi-file.ts';
import type { KivoEditPatch } from '../edit-patch/patch.ts';
import type { ViolationEntry } from '../log-events.ts';
import type { Failure } from './index.ts';
import { call } from './rows.ts';

interface Fork {
  /** The app's variant came from another device and has been replaced by a local one. */
  forked: boolean;
  variant_id?: string;
}

export interface PatchFailure<OpResult> {
  ok: false;
  error: string;
  errorType: string;
  opResults?: OpResult[];
}

export type EditPatchApplyResult =
  | (Fork & {
      ok: true;
      contentHash: string;
      newAppRev: number;
      appliedOps: number;
      aiSummary?: string;
    })
  | PatchFailure<EditOperationResult>;

interface FileResult {
  path: string;
  status: 'written' | 'deleted' | 'error';
  message?: string;
}

export type EditPatchV2ApplyResult =
  /** In `appliedFiles`, a deleted path has "-" in front. */
  | (Fork & { ok: true; newAppRev: number; appliedFiles: string[]; opResults: FileResult[] })
  | PatchFailure<FileResult>;

export interface DeliveryCheck {
  /** Of the entry page, in hexadecimal. */
  contentHash: string;
  /** What the scan of the page and its scripts has found, for the app's log. */
  violations?: ViolationEntry[];
  /** Absent when nothing needs repair. */
  defects?: {
    /** The app cannot run at all. */
    isBroken: boolean;
    /** One line each, for the user. */
    problems: string[];
    /** The repair request for the agent. */
    feedback: string;
  };
  /** What may be meant like that, for the agent to decide. The app is delivered without waiting. */
  question?: string | undefined;
  /** The goals of the journeys that the app has followed. Undefined if it was not tested. */
  tested?: string[] | undefined;
  /** The goals of earlier journeys that this delivery has changed or removed. */
  changedJourneys?: string[];
}

export interface AppDeliveryCalls {
  'edit-patch:apply': (appId: string, patch: KivoEditPatch) => EditPatchApplyResult;
  /** The revision of the page's content; null without a page. */
  'edit-patch:revision': (appId: string) => string | null;
  'edit-patch-v2:apply': (appId: string, patch: EditPatchV2) => EditPatchV2ApplyResult;
  'edit-patch-v2:revision': (appId: string) => string;
  /** Checks the branch copy. `round` counts the attempts, from 1; `runId` made the first. */
  'app-delivery:check': (
    appId: string,
    round: number,
    runId: string,
  ) => ({ ok: true } & DeliveryCheck) | Failure;
  /**
   * Makes the branch copy the stable one, or only shows it if a repair is to follow. `runId` made the
   * first attempt, and `change` describes it in the app's history.
   */
  'app-delivery:accept': (
    appId: string,
    delivery: {
      runId: string;
      isNew: boolean;
      isFinal: boolean;
      /** The app's author gets the question of the check, if there is one. */
      isAsked: boolean;
      change: string;
      previousHash: string;
      newHash: string;
    },
    /** `isWaiting`: the user has to merge it, and goes on with the stable copy until then. */
  ) => { ok: true; isWaiting: boolean } | Failure;
  /** Puts the branch copy back to what it was before this run, if that version is still kept. */
  'app-delivery:reject': (
    appId: string,
    runId: string,
  ) => { ok: true; isUndone: boolean } | Failure;
}

declare module './index.ts' {
  interface Calls extends AppDeliveryCalls {}
}

export const appDeliveryApi = {
  editPatchApply: call('edit-patch:apply'),
  editPatchRevision: call('edit-patch:revision'),
  editPatchV2Apply: call('edit-patch-v2:apply'),
  editPatchV2Revision: call('edit-patch-v2:revision'),
  appDeliveryCheck: call('app-delivery:check'),
  appDeliveryReject: call('app-delivery:reject'),
  appDeliveryAccept: call('app-delivery:accept'),
};
