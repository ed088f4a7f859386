// The setup screen's state and actions. Every action is a plain function that updates
// `useSetupForm` and never throws.
export {
  handleBaseUrlChange,
  handleCustomModelChange,
  handleEndpointInput,
  handleProtocolOverride,
  normalizeCustomBaseUrl,
} from './connection-form.ts';
export { runConnectionTest } from './connection-test.ts';
export { handleDeleteLiveConfig, handleDeleteSavedConfig } from './delete-saved.ts';
export * from './form.ts';
export { runFetchCustomModels } from './model-list.ts';
export {
  handleKeyChange,
  handleModelChange,
  handleOfficialLogin,
  handleOfficialLogout,
  handleProtocolChange,
  handleProviderChange,
  handleRefreshProviders,
} from './official-form.ts';
export { runCustomEndpointProbe } from './probe-run.ts';
export { openSetup, previewSavedConfig, selectConfigMode } from './restore.ts';
export { handleSave, handleSkip, showMainChat } from './save.ts';
export { type SetupView, useSetupView } from './view.ts';
