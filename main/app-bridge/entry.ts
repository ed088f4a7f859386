import type { Bridge } from '@kivostrell/desktop-runtime/interface';
import type { CreateViewCompanion } from '../app-views/companion.ts';
import { lazy } from '../core/lazy.ts';
import { type CallerKind, handleFrom, receive, registerOnFirstUse } from '../ipc/registry.ts';
import type { BridgeDispatcher } from './dispatcher.ts';
import { forwardPageMessage } from './page-messages.ts';

/** Pages of no app get an error reply like any other failure. */
const anyPage: CallerKind[] = ['app', 'other', 'shell'];
let dispatcher: BridgeDispatcher | undefined;
const script = lazy(async () => (await import('./page/script.ts')).buildAppBridge());

export function start(): void {
  receive('kivo:message', forwardPageMessage, anyPage);
  registerOnFirstUse(['kivo:invoke'], async () => {
    const [{ BridgeDispatcher }, { ACTION_FAMILIES }] = await Promise.all([
      import('./dispatcher.ts'),
      import('./families.ts'),
    ]);
    const bridge = new BridgeDispatcher(ACTION_FAMILIES);
    dispatcher = bridge;
    handleFrom('kivo:invoke', anyPage, (frame, action, payload) =>
      bridge.invoke(frame, action, payload),
    );
  });
}

/** The script for every page that runs an app. Attribute the page with `assignPageToApp`. */
export const loadAppBridge = (): Promise<Bridge> => script.load();

/** Whether a page of the app waits for something that takes time, such as an answer of the model. */
export const isWorkingForApp = (appId: string): boolean => dispatcher?.isWorkingFor(appId) ?? false;

/** A load may bring a new manifest. */
export const createViewCompanion: CreateViewCompanion = ({ appId }) => ({
  isBusy: () => isWorkingForApp(appId),
  onLoadStarted: () => clearExternalRootCache(appId),
  dispose: () => clearExternalRootCache(appId),
});

export const isInGrantedFolder = async (appId: string, path: string, use: 'read' | 'write') =>
  (await import('./external-roots.ts')).isInGrantedFolder(appId, path, use);

/** Call when an update has replaced the app's manifest. */
export async function clearExternalRootCache(appId: string): Promise<void> {
  (await import('./external-roots.ts')).clearExternalRootCache(appId);
}
