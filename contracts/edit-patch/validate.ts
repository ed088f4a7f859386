import { findElementBySelector, listDeclaredIds } from '../markup/elements.ts';
import { parseSimpleSelector } from '../markup/selector.ts';
import { checkTagBalance } from '../markup/tag-balance.ts';
import { isRawText } from '../markup/tags.ts';
import { isRecord } from '../records.ts';
import { computeRevision, type KivoEditPatch } from './patch.ts';

type EditPatchIssueType =
  | 'revision_mismatch'
  | 'too_many_operations'
  | 'invalid_selector'
  | 'missing_content'
  | 'selector_not_found'
  | 'void_element_inner'
  | 'content_too_large'
  | 'dangerous_content'
  | 'tag_imbalance'
  | 'duplicate_id_created';

interface EditPatchIssue {
  type: EditPatchIssueType;
  message: string;
  /** Absent for an issue that concerns the whole patch. */
  operation_index?: number;
}

interface EditPatchValidation {
  valid: boolean;
  errors: EditPatchIssue[];
}

const maxOperations = 50;
const maxContentBytes = 200 * 1024;
const actions: unknown[] = ['replace', 'append', 'prepend', 'delete'];

const dangerousPatterns: { description: string; pattern: RegExp; isAboutScripts?: boolean }[] = [
  { description: 'script element', pattern: /<script\b/i, isAboutScripts: true },
  {
    description: 'inline event handler attribute',
    pattern: /<[a-z][^<>]*[\s/"']on[a-z]+\s*=/i,
    isAboutScripts: true,
  },
  { description: 'javascript: URL', pattern: /\bjavascript\s*:/i },
  { description: 'embedded document', pattern: /<(?:iframe|object|embed)\b/i },
];

/** Validates a patch against the current page and reports all issues. */
export function validateEditPatch(patch: KivoEditPatch, html: string): EditPatchValidation {
  const revision = computeRevision(html);
  if (patch.base_revision !== revision) {
    const message = `base_revision "${patch.base_revision}" does not match current HTML revision "${revision}". The app may have been modified since the AI analyzed it.`;
    return { valid: false, errors: [{ type: 'revision_mismatch', message }] };
  }
  const errors: EditPatchIssue[] = [];
  const given: unknown = patch.operations;
  const operations: unknown[] = Array.isArray(given) ? given : [given];
  if (operations.length > maxOperations) {
    const message = `Patch has ${operations.length} operations, max is ${maxOperations}.`;
    errors.push({ type: 'too_many_operations', message });
  }
  const knownIds = new Set(listDeclaredIds(html));
  for (const [index, operation] of operations.entries()) {
    const report = (type: EditPatchIssueType, text: string) => {
      errors.push({ type, message: `Operation ${index}: ${text}`, operation_index: index });
    };
    checkOperation(isRecord(operation) ? operation : {}, html, knownIds, report);
  }
  return { valid: errors.length === 0, errors };
}

type Report = (type: EditPatchIssueType, text: string) => void;

function checkOperation(
  { action, target, content, outer }: Record<string, unknown>,
  html: string,
  knownIds: Set<string>,
  report: Report,
): void {
  if (!actions.includes(action)) {
    report('invalid_selector', `unknown action "${action}".`);
    return;
  }
  if (action !== 'delete' && typeof content !== 'string') {
    report('missing_content', `"${action}" requires content.`);
  }
  const selector = typeof target === 'string' ? parseSimpleSelector(target) : undefined;
  if (!selector) {
    report(
      'invalid_selector',
      `unsupported selector syntax "${target}". Supported: #id, .class, tag, [attr="val"], combined.`,
    );
    return;
  }
  const element = findElementBySelector(html, String(target));
  if (!element) {
    report('selector_not_found', `no element matches selector "${target}".`);
    return;
  }
  if (element.isVoid && action !== 'delete' && !outer) {
    report(
      'void_element_inner',
      `cannot perform innerHTML "${action}" on void element <${element.tagName}>. Use outer: true or delete.`,
    );
  }
  if (typeof content !== 'string') return;
  checkContent(content, element.tagName, report);
  const ownId = action === 'replace' && outer ? selector.id : undefined;
  const ids = listDeclaredIds(content);
  const duplicate = ids.find((id) => knownIds.has(id) && id !== ownId);
  if (duplicate !== undefined) {
    report(
      'duplicate_id_created',
      `content creates element with id="${duplicate}" which already exists in HTML or is introduced by an earlier operation.`,
    );
  }
  for (const id of ids) knownIds.add(id);
}

function checkContent(content: string, tagName: string, report: Report): void {
  const bytes = new TextEncoder().encode(content).length;
  if (bytes > maxContentBytes) {
    report('content_too_large', `content is ${bytes} bytes, max is ${maxContentBytes} (200KB).`);
  }
  const dangerous = dangerousPatterns.find(
    ({ pattern, isAboutScripts }) =>
      !(isAboutScripts && tagName === 'script') && pattern.test(content),
  );
  if (dangerous) {
    report(
      'dangerous_content',
      `content contains potentially dangerous pattern — ${dangerous.description}. Client may override for user-directed edits.`,
    );
  }
  if (isRawText(tagName)) return;
  const { balanced, detail } = checkTagBalance(content);
  if (!balanced) report('tag_imbalance', `content has unbalanced HTML tags — ${detail}.`);
}
