/** The ids of the built-in Browser app. Only its own chat may drive the tabs that the user sees. */
export const BROWSER_KIVOAPP_IDS: readonly string[] = ['app.local.browser', 'browser'];
