import type { DesktopWindow } from '@kivostrell/desktop-runtime/interface';
import type { AppApproval } from '../../contracts/ipc/app-permissions.ts';
import { definePorts } from '../core/ports.ts';

/** Wherever an answer is kept that spares the user the next question. */
export interface ApprovalStore {
  list(appId: string): Promise<AppApproval[]>;
  /** Without an id, all that concern the app. */
  withdraw(appId: string, id?: string): unknown;
}

export const appAccessPorts = definePorts<{
  /**
   * An app's pages keep what they were loaded with, such as the servers that they may reach. Resolves when they
   * have loaded again.
   */
  reloadPages(appId: string): unknown;
  endPrograms(appId: string): unknown;
  findDialogWindow(appId: string): DesktopWindow | undefined;
  approvalStores: readonly ApprovalStore[];
}>({
  reloadPages: () => {},
  endPrograms: () => {},
  findDialogWindow: () => undefined,
  approvalStores: [],
});
