// The registry of channel families: one line each.
export { agentFilesApi } from './agent-files.ts';
export { analyticsApi } from './analytics.ts';
export { appBridgeApi } from './app-bridge.ts';
export { appDataApi } from './app-data.ts';
export { appFilesApi } from './app-files.ts';
export { appPermissionsApi } from './app-permissions.ts';
export { appViewApi } from './app-view.ts';
export { branchApi } from './branch.ts';
export { commandApprovalApi } from './command-approval.ts';
export { engineApi } from './engine.ts';
export { hostServicesApi } from './host-services.ts';
export { logsApi } from './logs.ts';
export { modelRouteApi } from './model-route.ts';
export { secretsApi } from './secrets.ts';
export { shellWindowApi } from './shell-window.ts';
export { uploadsApi } from './uploads.ts';
