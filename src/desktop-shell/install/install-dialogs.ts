// The questions that an install asks, and the notice of what came of an install or export: at most one
// of each kind. The capability consent is in the UI store.
import { create } from 'zustand';
import type { ResolvedCap } from '../../../contracts/capabilities/registry.ts';
import type {
  McpManifestLite,
  McpProviderLite,
  McpPublisherTrustLevel,
} from '../../../contracts/mcp-export/declaration-lite.ts';
import { desktopAPI } from '../../desktop-api.ts';
import type { InstallPreviewData } from './install-plan.ts';

interface PublishedApp {
  appId: string;
  appName: string;
  publisherName?: string;
  publisherTrustLevel?: McpPublisherTrustLevel;
}

export interface McpInstallApprovalRequest extends PublishedApp {
  manifestMcp: McpManifestLite;
}

export interface PublicExposeAuditRequest extends PublishedApp {
  /** How the client that waits to be let in named itself in its handshake. */
  externalClientHint?: string;
  providers: McpProviderLite[];
}

interface Requests {
  preview: {
    title: string;
    appName: string;
    plan: InstallPreviewData;
    sensitive: readonly ResolvedCap[];
    mcp?: McpManifestLite | undefined;
  };
  mcp: McpInstallApprovalRequest;
  exposure: PublicExposeAuditRequest;
  notice: { title: string; text: string };
}

export type Pending<Request> = Request & {
  onComplete(isApproved: boolean): void;
  /** It answers a click of the user, who has done nothing else since. */
  isAsked: boolean;
};

export const useInstallDialogs = create<{ [Kind in keyof Requests]?: Pending<Requests[Kind]> }>(
  () => ({}),
);

let lastReview: Promise<unknown> = Promise.resolve();

/**
 * Several installs and outside clients may ask at the same time. Each review of one or more dialogs
 * waits for the one before, which it would decline otherwise.
 */
export function askInTurn(ask: () => Promise<boolean>): Promise<boolean> {
  const answer = lastReview.then(ask);
  lastReview = answer.catch(() => {});
  return answer;
}

/** Only these follow from what the user does here. */
const followClicks = ['preview', 'notice'];

/** Shows a dialog until it is answered. An open one of the same kind counts as declined. */
export async function showInstallDialog<Kind extends keyof Requests>(
  kind: Kind,
  request: Requests[Kind],
): Promise<boolean> {
  const isAsked = followClicks.includes(kind) && (await desktopAPI()?.isDialogAsked?.()) === true;
  useInstallDialogs.getState()[kind]?.onComplete(false);
  return new Promise((resolve) => {
    const onComplete = (isApproved: boolean) => {
      const isShown = useInstallDialogs.getState()[kind]?.onComplete === onComplete;
      if (isShown) useInstallDialogs.setState({ [kind]: undefined });
      resolve(isApproved);
    };
    useInstallDialogs.setState({ [kind]: { ...request, isAsked, onComplete } });
  });
}
