import { type ElementLocation, findElementBySelector } from '../markup/elements.ts';
import type { EditOperation, KivoEditPatch } from './patch.ts';

export interface EditOperationResult {
  index: number;
  status: 'applied' | 'error' | 'skipped';
  message?: string;
}

interface EditPatchApplyOutcome {
  success: boolean;
  /** The new page, or the unchanged one after a failure. */
  html: string;
  /** The number of operations that succeeded before the patch finished or failed. */
  applied: number;
  skipped: number;
  operation_results: EditOperationResult[];
}

/** Applies a valid patch. Each operation sees the result of the previous ones. */
export function applyEditPatch(html: string, { operations }: KivoEditPatch): EditPatchApplyOutcome {
  const results: EditOperationResult[] = [];
  let page = html;
  for (const [index, operation] of operations.entries()) {
    const element = findElementBySelector(page, operation.target);
    const edited = element ? edit(page, element, operation) : undefined;
    if (edited?.html !== undefined) {
      page = edited.html;
      results.push({ index, status: 'applied' });
      continue;
    }
    const status = element ? 'error' : 'skipped';
    const message = edited?.problem ?? `No element matches selector "${operation.target}".`;
    results.push({ index, status, message });
    for (let later = index + 1; later < operations.length; later++) {
      const reason = 'Skipped due to earlier operation failure (atomic rollback).';
      results.push({ index: later, status: 'skipped', message: reason });
    }
    return { success: false, html, applied: index, skipped: 1, operation_results: results };
  }
  return {
    success: true,
    html: page,
    applied: operations.length,
    skipped: 0,
    operation_results: results,
  };
}

type Edited = { html: string; problem?: undefined } | { html?: undefined; problem: string };

function edit(
  html: string,
  { outerStart, outerEnd, innerStart, innerEnd, tagName, isVoid }: ElementLocation,
  { action, content = '', outer }: EditOperation,
): Edited {
  const put = (start: number, end: number, text: string) => ({
    html: html.slice(0, start) + text + html.slice(end),
  });
  switch (action) {
    case 'replace':
      if (outer) return put(outerStart, outerEnd, content);
      if (isVoid) return { problem: `Cannot replace innerHTML of void element <${tagName}>.` };
      return put(innerStart, innerEnd, content);
    case 'append':
      if (isVoid) return { problem: `Cannot append to void element <${tagName}>.` };
      return put(innerEnd, innerEnd, content);
    case 'prepend':
      if (isVoid) return { problem: `Cannot prepend to void element <${tagName}>.` };
      return put(innerStart, innerStart, content);
    case 'delete':
      return put(outerStart, outerEnd, '');
    default:
      return { problem: `Unknown action "${action}".` };
  }
}
