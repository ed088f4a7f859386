/** Joiners and variation selectors stay: emoji and some scripts need them, and they hide no words. */
const invisible = /(?!\u200c|\u200d|\ufe0e|\ufe0f)\p{Default_Ignorable_Code_Point}/gu;

/** Gaps that push what follows out of a question's view. */
const emptyLines = /\n(?:[[\s\u2800]--\n]*\n){3,}/gv;
const wideBlanks = /[[\s\u2800]--\n]{80,}/gv;

/**
 * Replaces characters that show nothing themselves or change the order of those around them, and closes
 * wide gaps. Shells and models read what is there all the same, so a text that the user approves must
 * not contain any.
 */
export const replaceInvisible = (text: string, replacement = '\ufffd') =>
  text.replace(invisible, replacement).replace(wideBlanks, ' ').replace(emptyLines, '\n\n');
