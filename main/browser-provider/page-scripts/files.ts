// Functions that run in web pages, for uploads and downloads.
import type { ElementFacts, Refs, RefTarget, Refusal } from './refs.ts';

interface FileInputInfo extends ElementFacts {
  ok: true;
  multiple: boolean;
  accept: string;
}

export function inspectFileInput(refs: Refs, target: RefTarget): FileInputInfo | Refusal {
  const element = refs.find(target);
  if (!(element instanceof Element)) return element;
  if (element.localName === 'iframe') {
    const message = 'Browser WebBridge does not automate iframe contents';
    return { ok: false, errorCode: 'UNSUPPORTED_OOPIF', message };
  }
  if (!(element instanceof HTMLInputElement) || element.type !== 'file' || element.disabled) {
    const message = `ref ${target.ref} is not an enabled input[type=file]`;
    return { ok: false, errorCode: 'ELEMENT_NOT_INTERACTIVE', message };
  }
  return { ok: true, ...refs.factsOf(element), multiple: element.multiple, accept: element.accept };
}

export function findFileInput(refs: Refs, target: RefTarget): Element | null {
  const element = refs.find(target);
  return element instanceof Element && element.matches('[type=file]:enabled') ? element : null;
}

/** For an address that the browser displays instead of downloading it. */
export function downloadOwnDocument(): void {
  const link = document.createElementNS('http://www.w3.org/1999/xhtml', 'a') as HTMLAnchorElement;
  link.href = location.href;
  link.download = '';
  link.click();
}
