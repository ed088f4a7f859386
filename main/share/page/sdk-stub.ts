// Stands in for the desktop's page globals, so that an app gets a clear refusal and not a crash.

export const NOT_SUPPORTED = 'SHARE_MODE_NOT_SUPPORTED';

export const renderSdkStub = () => `<script>(${installStub})('${NOT_SUPPORTED}');</script>`;

/** Runs in the page. Globals that exist already are left alone. */
function installStub(code: string): void {
  const refusal = () =>
    Object.assign(new Error(`${code}: this feature is not available through a share link`), {
      code,
    });
  const refuse = Object.freeze(() => Promise.reject(refusal()));
  // Not an arrow function, since pages call it with `new`.
  function refuseConstruction() {
    throw refusal();
  }
  const globals = {
    kivostrell: { storage: Object.freeze({ get: refuse }), initState: refuse },
    __kivostrellIpc: { invoke: refuse },
    initState: refuse,
    KivoAgent: Object.assign(refuseConstruction, { create: refuse }),
  };
  for (const [name, value] of Object.entries(globals)) {
    if (!(name in window)) Object.defineProperty(window, name, { value: Object.freeze(value) });
  }
}
