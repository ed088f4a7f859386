/** The second scheme is used by older apps. Under the host `apps`, each app is its own origin. */
export const APP_CONTENT_SCHEMES = ['kivostrell', 'quarnstrell'].map((name) => ({
  name,
  foldersApart: ['apps'],
}));

/** For policies that list where an app's page may connect: its files, and the socket of its bridge. */
export const OWN_ADDRESS_PATTERNS: readonly string[] = [
  'kivostrell://*',
  'wss://*.kivostrell.localhost',
  'wss://*.kivostrell.invalid',
];
