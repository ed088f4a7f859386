/** The largest file that can be attached to a message, images included. */
export const MAX_UPLOAD_SIZE = 50 * 1024 * 1024;

/** The name of a set of guides, also as a folder on every disk. */
export const BUNDLE_NAME_RE = /^[a-z0-9][a-z0-9_-]{0,63}$/;
