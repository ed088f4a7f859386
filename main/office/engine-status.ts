// The editing engine runs in the app's page, from a component that its view downloads. Callers that
// still ask the host about the engine are told that it is ready.

export const LOCAL_ASSETS_COMPONENT = { id: 'kivooffice-local-assets', version: '0.3.6' };

export const LOCAL_ASSETS_HEALTH = {
  available: true,
  provider: 'sdkjs-x2t-wasm',
  component: LOCAL_ASSETS_COMPONENT,
  reason: '',
};

export function readyEngineStatus() {
  const { id, version } = LOCAL_ASSETS_COMPONENT;
  return {
    status: 'ready',
    phase: 'local-assets',
    progress: 100,
    message: `KivoOffice uses ${id}@${version}. No native Office runtime download is required.`,
    error: '',
    updatedAt: new Date().toISOString(),
    paused: false,
    downloadUrlConfigured: false,
    platformKey: `${process.platform}-${process.arch}`,
    component: LOCAL_ASSETS_COMPONENT,
    onlyOffice: LOCAL_ASSETS_HEALTH,
  };
}
