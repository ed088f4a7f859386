// Checks that an installed page differs from its template only where the install contract allows.
import { checkTagBalance } from '../markup/tag-balance.ts';
import { placeholderPattern } from './placeholders.ts';
import type { KivoInstallContract, KivoSlotMarker } from './setup.ts';
import { generateImmutableSegments, normalizePageText, validateSlotMarkers } from './slots.ts';

interface InstallIntegrityError {
  type:
    | 'out_of_scope'
    | 'marker_injection'
    | 'undeclared_change'
    | 'marker_boundary_changed'
    | 'tag_imbalance'
    | 'content_too_large';
  message: string;
  segment_id?: string;
  marker_id?: string;
}

type Errors = Generator<InstallIntegrityError>;

const markerPatterns = [
  ['<!-- @slot:', /<!--\s*@slot:/i],
  ['@slot:start/end:', /@slot:(?:start|end):/i],
] as const;

export function validateInstallResult(
  templateHtml: string,
  installedHtml: string,
  contract: KivoInstallContract,
): { pass: boolean; errors: InstallIntegrityError[] } {
  const [template, installed] = [normalizePageText(templateHtml), normalizePageText(installedHtml)];
  const { mode, slots } = contract;
  const errors = [
    ...(mode === 'ready' ? checkStaticText(template, installed) : []),
    ...checkSegments(installed, contract),
    ...(mode === 'template' && slots ? checkSlotContents(installed, slots) : []),
  ];
  return { pass: errors.length === 0, errors };
}

function* checkStaticText(template: string, installed: string): Errors {
  const outOfScope = (problem: string) =>
    ({ type: 'out_of_scope', message: `Ready mode: ${problem}` }) as const;
  const stretches = splitAtPlaceholders(template);
  if (stretches.length === 1) {
    if (installed !== template) yield outOfScope('no placeholders declared but HTML was modified.');
    return;
  }
  const matches: { begin: number; end: number }[] = [];
  for (const { text, offset } of stretches.filter(({ text }) => text !== '')) {
    const begin = installed.indexOf(text, matches.at(-1)?.end ?? 0);
    if (begin < 0) {
      const excerpt = text.slice(0, 60).replace(/\s+/g, ' ').trim();
      yield outOfScope(`static segment was modified (near offset ${offset}): "${excerpt}…"`);
      return;
    }
    matches.push({ begin, end: begin + text.length });
  }
  if (stretches[0]?.text && matches[0]?.begin !== 0) {
    yield outOfScope('content was prepended before the first static segment.');
  }
  if (stretches.at(-1)?.text && matches.at(-1)?.end !== installed.length) {
    yield outOfScope('content was appended after the last static segment.');
  }
  for (const [index, { end }] of matches.slice(0, -1).entries()) {
    const value = installed.slice(end, matches[index + 1]?.begin);
    if (!/<!--\s*@slot:|@slot:(?:start|end):/.test(value)) continue;
    yield {
      type: 'marker_injection',
      message: `Ready mode: replacement value between static segments contains slot marker pattern (gap at modified offset ${end}).`,
    };
  }
}

/** The texts around the placeholders, empty ones included. */
function splitAtPlaceholders(template: string): { text: string; offset: number }[] {
  const stretches = [];
  let offset = 0;
  for (const { 0: placeholder, index } of template.matchAll(placeholderPattern)) {
    stretches.push({ text: template.slice(offset, index), offset });
    offset = index + placeholder.length;
  }
  return [...stretches, { text: template.slice(offset), offset }];
}

function* checkSegments(installed: string, contract: KivoInstallContract): Errors {
  const { mode, slots, immutable_segments: expected } = contract;
  if (!expected?.length) return;
  if (mode === 'template' && !slots?.length) {
    yield {
      type: 'undeclared_change',
      message:
        'Contract has immutable_segments but no slots declared — segments were generated with slots, cannot verify without them.',
    };
  }
  const declaredIds = slots?.map(({ id }) => id);
  const { valid, errors } = validateSlotMarkers(installed, declaredIds);
  for (const error of errors) {
    const message = `Slot structure invalid after install: ${error}`;
    yield { type: 'marker_boundary_changed', message };
  }
  if (!valid) return;
  const actual = generateImmutableSegments(installed, slots ?? []);
  for (const { segment_id, hash } of expected) {
    const found = actual.find((segment) => segment.segment_id === segment_id);
    const name = `Immutable segment "${segment_id}"`;
    if (!found) {
      const message = `${name} missing after install.`;
      yield { type: 'marker_boundary_changed', segment_id, message };
    } else if (found.hash !== hash) {
      yield { type: 'out_of_scope', segment_id, message: `${name} was modified (hash mismatch).` };
    }
  }
}

function* checkSlotContents(installed: string, declared: readonly KivoSlotMarker[]): Errors {
  for (const { id, startMarkerEnd, endMarkerBegin } of validateSlotMarkers(installed).slots) {
    const content = installed.slice(startMarkerEnd, endMarkerBegin);
    const error = (type: InstallIntegrityError['type'], problem: string) => ({
      type,
      marker_id: id,
      message: `Slot "${id}" ${problem}`,
    });
    const [marker] = markerPatterns.find(([, pattern]) => pattern.test(content)) ?? [];
    if (marker) {
      const problem = `content contains slot marker pattern "${marker}" (injection attempt).`;
      yield error('marker_injection', problem);
    }
    const { balanced, detail } = checkTagBalance(content);
    if (!balanced) yield error('tag_imbalance', `has unbalanced HTML tags: ${detail}`);
    const bytes = new TextEncoder().encode(content).length;
    const limit = declared.find((slot) => slot.id === id)?.max_bytes ?? Infinity;
    if (bytes > limit) {
      yield error('content_too_large', `content is ${bytes} bytes, exceeds max_bytes ${limit}.`);
    }
  }
}
