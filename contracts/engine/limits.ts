/** The largest file that can be attached to a message, images included. */
export const MAX_UPLOAD_SIZE = 50 * 1024 * 1024;
