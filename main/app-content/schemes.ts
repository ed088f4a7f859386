/** The second name comes from older apps. In host `apps` each app is an origin of its own. */
export const APP_CONTENT_SCHEMES = ['kivostrell', 'quarnstrell'].map((name) => ({
  name,
  foldersApart: ['apps'],
}));
