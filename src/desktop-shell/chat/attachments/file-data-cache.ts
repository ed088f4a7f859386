/** The files attached since the page was loaded, by the ids of their messages. */
export const fileDataCache = new Map<string, File>();
