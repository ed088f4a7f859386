/** The largest file that can be attached to a message, images included. */
export const MAX_UPLOAD_SIZE = 50 * 1024 * 1024;

/** A valid guide bundle name; safe as a folder name on every file system. */
export const BUNDLE_NAME_RE = /^[a-z0-9][a-z0-9_-]{0,63}$/;

/** A run that emits more events than this is stopped as a runaway, by main and by the shell. */
export const MAX_EVENTS = 50_000;
