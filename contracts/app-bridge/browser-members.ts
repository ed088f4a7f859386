// Apart from the other page members, whose schemas must not load at start-up.

/** The members of `kivostrell.browser`; each is a request on the channel `kivostrell:browser:<member>`. */
export const BROWSER_MEMBERS = [
  'newTab',
  'listTabs',
  'navigate',
  'back',
  'forward',
  'stop',
  'reload',
  'closeTab',
  'activateTab',
  'openDevTools',
  'setTabBounds',
  'answerWish',
  'showDownload',
  'cancelDownload',
  'environmentDiagnostics',
] as const;
