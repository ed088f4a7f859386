// Slots are the marked places of a template page that an installing agent may fill.
import { sha256 } from '@noble/hashes/sha2.js';
import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js';
import { listPlaceholderKeys } from './placeholders.ts';
import type { ImmutableSegment, KivoInstallContract, KivoSlotMarker } from './setup.ts';

interface SlotBounds {
  id: string;
  startMarkerBegin: number;
  startMarkerEnd: number;
  endMarkerBegin: number;
  endMarkerEnd: number;
}

interface SlotMarkerCheck {
  valid: boolean;
  errors: string[];
  /** In text order. */
  slots: SlotBounds[];
}

type MarkersById = Map<string, { begin: number; end: number }[]>;

/** Applied before hashing and comparing, so that other line endings are not a change. */
export function normalizePageText(text: string): string {
  return text.replace(/\r\n?/g, '\n');
}

export function validateSlotMarkers(
  html: string,
  declaredIds?: readonly string[],
): SlotMarkerCheck {
  const [starts, ends] = [findMarkers(html, 'start'), findMarkers(html, 'end')];
  const errors = [...findDuplicates(starts, 'start'), ...findDuplicates(ends, 'end')];
  const slots = pairMarkers(starts, ends, errors);
  for (const [index, slot] of slots.entries()) {
    const next = slots[index + 1];
    if (next && next.startMarkerBegin < slot.endMarkerEnd) {
      errors.push(`Slots "${slot.id}" and "${next.id}" overlap or are nested`);
    }
  }
  if (declaredIds) {
    const foundIds = slots.map(({ id }) => id);
    for (const id of declaredIds.filter((id) => !foundIds.includes(id))) {
      errors.push(`Declared slot "${id}" not found in HTML`);
    }
    for (const id of foundIds.filter((id) => !declaredIds.includes(id))) {
      errors.push(`Slot "${id}" found in HTML but not declared in contract slots`);
    }
  }
  return { valid: errors.length === 0, errors, slots };
}

function findMarkers(html: string, kind: 'start' | 'end'): MarkersById {
  const markers: MarkersById = new Map();
  const pattern = new RegExp(`<!--\\s*@slot:${kind}:([\\p{L}\\p{N}_.-]+?)\\s*-->`, 'gu');
  for (const { 0: marker, 1: id = '', index } of html.matchAll(pattern)) {
    markers.set(id, [...(markers.get(id) ?? []), { begin: index, end: index + marker.length }]);
  }
  return markers;
}

function findDuplicates(markers: MarkersById, kind: 'start' | 'end'): string[] {
  return [...markers]
    .filter(([, { length }]) => length > 1)
    .map(([id, { length }]) => `Duplicate slot ${kind} marker: "${id}" (found ${length} times)`);
}

function pairMarkers(starts: MarkersById, ends: MarkersById, errors: string[]): SlotBounds[] {
  const slots: SlotBounds[] = [];
  for (const [id, [start, secondStart]] of starts) {
    const [end, secondEnd] = ends.get(id) ?? [];
    if (!start || secondStart || secondEnd) continue;
    if (!end) errors.push(`Slot "${id}" has @slot:start but no matching @slot:end`);
    else if (end.begin < start.end) errors.push(`Slot "${id}" has @slot:end before @slot:start`);
    else {
      slots.push({
        id,
        startMarkerBegin: start.begin,
        startMarkerEnd: start.end,
        endMarkerBegin: end.begin,
        endMarkerEnd: end.end,
      });
    }
  }
  for (const [id, markers] of ends) {
    if (starts.has(id)) continue;
    errors.push(...markers.map(() => `Slot "${id}" has @slot:end but no matching @slot:start`));
  }
  return slots;
}

/**
 * Hashes everything outside the slots; empty if the markers are invalid. For a ready-mode contract,
 * text with placeholders gets no segment: filling them in must change it.
 */
export function generateImmutableSegments(
  html: string,
  declared: readonly KivoSlotMarker[],
  mode: KivoInstallContract['mode'] = 'template',
): ImmutableSegment[] {
  const ids = declared.map(({ id }) => id);
  const { valid, slots } = validateSlotMarkers(html, ids);
  if (!valid) return [];
  const segments: ImmutableSegment[] = [];
  const add = (segment_id: string, begin: number, end: number) => {
    const text = normalizePageText(html.slice(begin, end));
    if (text === '' || (mode === 'ready' && listPlaceholderKeys(text).length > 0)) return;
    segments.push({ segment_id, hash: bytesToHex(sha256(utf8ToBytes(text))) });
  };
  let previous: SlotBounds | undefined;
  for (const slot of slots) {
    const gapId = previous ? `between-${previous.id}-and-${slot.id}` : 'before-first-slot';
    add(gapId, previous?.endMarkerEnd ?? 0, slot.startMarkerBegin);
    add(`marker-start-${slot.id}`, slot.startMarkerBegin, slot.startMarkerEnd);
    add(`marker-end-${slot.id}`, slot.endMarkerBegin, slot.endMarkerEnd);
    previous = slot;
  }
  add('after-last-slot', previous?.endMarkerEnd ?? 0, html.length);
  return segments;
}
