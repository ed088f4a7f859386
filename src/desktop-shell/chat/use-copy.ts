import { useEffect, useRef, useState } from 'react';
import { desktopAPI } from '../../desktop-api.ts';

/** Whether a copy has just succeeded, and the action that copies. */
export function useCopy(
  shownMs: number,
): [isCopied: boolean, copy: (text: string, html?: string) => Promise<boolean>] {
  const [isCopied, setCopied] = useState(false);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(timer.current), []);
  const copy = async (text: string, html?: string) => {
    const isDone = await copyText(text, html).catch(() => false);
    if (!isDone) return false;
    setCopied(true);
    clearTimeout(timer.current);
    timer.current = setTimeout(() => setCopied(false), shownMs);
    return true;
  };
  return [isCopied, copy];
}

async function copyText(text: string, html?: string): Promise<boolean> {
  // The shell page has no clipboard permission, so prefer the main process.
  const write = desktopAPI()?.clipboardWrite;
  if (write) return (await write(text, html)).ok;
  if (navigator.clipboard?.writeText) {
    await navigator.clipboard.writeText(text);
    return true;
  }
  const field = document.createElement('textarea');
  field.value = text;
  field.style.cssText = 'position:fixed;left:-9999px';
  document.body.append(field);
  field.select();
  try {
    return document.execCommand('copy');
  } finally {
    field.remove();
  }
}
