// Rules for the text of a user's message that the chat page and the server share.

export const foldWhitespace = (text: string): string => text.replace(/\s+/g, ' ').trim();

/** For an app's own words between quotation marks in a prompt, which they must not be able to leave. */
export const quotable = (text: string, maxLength = 80): string =>
  foldWhitespace(text)
    .replace(/["“”「」]/g, "'")
    .slice(0, maxLength);

/** The user's own words, without the instruction that the page puts before a request for choices. */
export const stripUserChoiceWaitWrapper = (prompt: string): string =>
  prompt.replace(/【用户选择等待约束】.*?用户原话：/s, '').trim();

export function userAskedToChooseBeforeActing(prompt: string): boolean {
  const text = prompt.replace(/\s+/g, '').slice(0, 240);
  if (/我来选|让我选|给我选|供我选|我自己选/.test(text)) return true;
  if (text.includes('先给') && text.includes('选')) return true;
  return text.includes('给') && /几个|几套|一些/.test(text) && /方案|选项|颜色|配色/.test(text);
}

export const isContinuationOnlyPrompt = (prompt: string): boolean =>
  /^(?:请?(?:继续|接着)(?:做|改|来)?吧?|再试一次|重试|(?:please )?(?:resume|continue|retry|go on|carry on|try again)(?:,? please)?)[\s。.!！]*$/i.test(
    prompt.trim(),
  );
