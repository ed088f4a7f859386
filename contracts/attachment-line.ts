// The last line of a message in an app's panel names the attached files. Others can have chosen these names.

export const formatAttachmentLine = (names: string): string => `📎 ${names}`;

export const withoutAttachmentLine = (message: string): string =>
  message.replace(/(^|\n)📎 [^\n]*$/, '');
