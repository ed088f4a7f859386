// What each browser can do. The engine needs to know this before their code has loaded.

const SHARED_OPERATIONS = [
  'navigate',
  'screenshot',
  'readPage',
  'evaluate',
  'getPendingDialogs',
  'respondToDialog',
  'cdp',
] as const;

export const PRIVATE_OPERATIONS = [
  ...SHARED_OPERATIONS,
  'readByScript',
  'getCookies',
  'setCookie',
  'deleteCookie',
] as const;

/** The user's cookies are out of the agent's reach. */
export const VISIBLE_TAB_OPERATIONS = [
  ...SHARED_OPERATIONS,
  'snapshot',
  'click',
  'fill',
  'select',
  'scroll',
  'keyboard',
  'wait',
  'extractData',
  'console',
  'getImages',
] as const;
