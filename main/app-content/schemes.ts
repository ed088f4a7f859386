/** The second scheme is used by older apps. Under the host `apps`, each app is its own origin. */
export const APP_CONTENT_SCHEMES = ['kivostrell', 'quarnstrell'].map((name) => ({
  name,
  foldersApart: ['apps'],
}));
