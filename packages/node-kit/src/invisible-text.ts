/** Joiners and variation selectors stay: emoji and some scripts need them, and they hide no words. */
const invisible = /(?!\u200c|\u200d|\ufe0e|\ufe0f)\p{Default_Ignorable_Code_Point}/gu;

/**
 * Replaces characters that show nothing themselves or change the order of those around them. Shells
 * and models read them all the same, so a text that the user approves must not contain any.
 */
export const replaceInvisible = (text: string, replacement = '\ufffd') =>
  text.replace(invisible, replacement);
