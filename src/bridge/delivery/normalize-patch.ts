// Accepts both forms of the patch in a ready marker: the standard one, and the older style edits.
import type { EditOperation, KivoEditPatch } from '../../../contracts/edit-patch/patch.ts';
import { messageOf } from '../../../contracts/message-of.ts';
import { isRecord } from '../../../contracts/records.ts';
import { desktopAPI } from '../../desktop-api.ts';
import { readAppFile } from '../../store/apps/app-files.ts';
import { setInlineStyleProperty } from './inline-style.ts';

const isStructuredEditPatch = (value: unknown): value is KivoEditPatch =>
  isRecord(value) && Array.isArray(value.operations);

/** Throws, with a message for the agent, if the patch has no supported shape. */
export async function normalizeIncomingEditPatch(
  appId: string,
  incoming: unknown,
): Promise<KivoEditPatch> {
  if (isStructuredEditPatch(incoming)) return incoming;
  if (!Array.isArray(incoming)) {
    throw new Error(
      'Unsupported editPatch shape: expected patch object or legacy operation array.',
    );
  }
  if (incoming.length === 0) throw new Error('Legacy editPatch array was empty.');
  const html = await readAppFile(appId, 'index.html');
  if (!html) throw new Error('Cannot normalize legacy editPatch: index.html not found.');
  const base_revision = await desktopAPI()?.editPatchRevision?.(appId);
  if (!base_revision) {
    throw new Error('Cannot normalize legacy editPatch: base_revision unavailable.');
  }
  const page = new DOMParser().parseFromString(html, 'text/html');
  return {
    base_revision,
    operations: incoming.map((edit, index) => applyStyleEdit(page, edit, index)),
    ai_summary: `Normalized ${incoming.length} legacy style patch operation(s) to standard editPatch.`,
    ai_assumptions: ['Legacy style patch targeted existing DOM elements.'],
  };
}

/** Changes `page`, so that a later edit of the same element carries the earlier ones. */
function applyStyleEdit(page: Document, edit: unknown, index: number): EditOperation {
  const subject = `Legacy editPatch op ${index}`;
  const fields = isRecord(edit) ? edit : {};
  const [selector, op, name] = [fields.selector, fields.op, fields.name].map((text) =>
    typeof text === 'string' ? text.trim() : '',
  );
  if (!selector || !op || !name || typeof fields.value !== 'string') {
    throw new Error(`${subject} is missing selector/op/name/value.`);
  }
  if (op !== 'set-style') throw new Error(`${subject} uses unsupported op "${op}".`);
  let element: Element | null;
  try {
    element = page.querySelector(selector);
  } catch (error) {
    throw new Error(`${subject} has invalid selector "${selector}": ${messageOf(error)}`);
  }
  if (!element) throw new Error(`${subject}: selector "${selector}" not found.`);
  setInlineStyleProperty(element, name, fields.value);
  return { action: 'replace', target: selector, content: element.outerHTML, outer: true };
}
