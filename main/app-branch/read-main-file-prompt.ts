/** Marks a system message that already contains the tool instructions. */
const READ_MAIN_FILE_PROMPT_MARKER = '<!--KIVO_BRANCH_READ_MAIN_FILE_PROMPT_v1-->';

/**
 * The agent only knows a "stable version" and its working files; the text avoids the copies' names.
 */
export const READ_MAIN_FILE_TOOL_PROMPT = `${READ_MAIN_FILE_PROMPT_MARKER}
You have access to a read-only file lookup tool: readMainFile(relativePath).

This tool returns the content of a file from the stable / committed version
of the current app. Use it ONLY when the user explicitly asks you to:
  - inspect the stable version of a file
  - compare the current edits against the stable version
  - port or borrow code from the stable version

Do NOT call this tool routinely. Reading every file before editing is wasteful.
It is rate-limited (30 calls per minute per app) and every call is audited.
When in doubt, read the current working file directly — only call readMainFile
when the user's request specifically references the stable copy.

Error codes:
  - NO_MAIN: there is no stable version yet (new app, never committed).
  - RATE_LIMITED: too many calls; tell the user and wait.
  - NOT_FOUND: the file does not exist in the stable version.
  - TOO_LARGE: the file is over 512KB; ask the user to narrow the scope.
  - PATH_INVALID: the relative path is malformed or escapes the app.`;

export function appendReadMainFilePrompt(systemMessage: string): string {
  if (systemMessage.includes(READ_MAIN_FILE_PROMPT_MARKER)) return systemMessage;
  const message = systemMessage.trimEnd();
  return message ? `${message}\n\n${READ_MAIN_FILE_TOOL_PROMPT}` : READ_MAIN_FILE_TOOL_PROMPT;
}
