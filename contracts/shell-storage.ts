// Names in the shell page's local storage under which the main process looks, too.
export const LOCALE_STORAGE_KEY = 'kivostrell-locale';
export const APP_NAMES_STORAGE_KEY = 'kivostrell-app-names-v1';
