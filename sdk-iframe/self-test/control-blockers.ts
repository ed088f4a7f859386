// Controls that a user can see but can't use or read.
import { contrastRatio, MIN_CONTROL_TEXT_CONTRAST } from './contrast.ts';
import type { VisualProbeControl, VisualProbeSnapshot } from './visual-probe.ts';

const MAX_BLOCKERS = 12;

export function formControlBlockers({ viewport, formControls }: VisualProbeSnapshot): string[] {
  // Every measurement is meaningless in a view without a size.
  if (viewport.width <= 0 || viewport.height <= 0) return [];
  const shown = formControls.filter((control) => !isHiddenOrOutOfViewportControl(control));
  // Apps disable what does not apply yet; that is a defect only if it leaves nothing to use.
  const usable = shown.filter(isUsableControl);
  return (usable.length > 0 ? usable : shown).flatMap(blockersOf).slice(0, MAX_BLOCKERS);
}

export function isUsableControl(control: VisualProbeControl): boolean {
  const { disabled, readOnly, pointerEvents } = control;
  const isOff = disabled || readOnly || pointerEvents === 'none';
  return !isOff && !isHiddenOrOutOfViewportControl(control);
}

function isHiddenOrOutOfViewportControl(control: VisualProbeControl): boolean {
  return !control.visible || !control.inViewport;
}

function blockersOf(control: VisualProbeControl): string[] {
  const { tag, selector, topElement, color, backgroundColor } = control;
  const label = tag + selector;
  const blockers = [
    control.disabled && 'is disabled',
    control.readOnly && 'is readonly',
    control.pointerEvents === 'none' && 'has pointer-events:none',
    topElement?.self === false && `is covered by ${topElement.tag}${topElement.selector}`,
  ]
    .filter(Boolean)
    .map((defect) => `visual-interaction: ${label} ${defect}`);

  const ratio = hasVisualText(control) ? contrastRatio(color, backgroundColor) : null;
  if (ratio !== null && ratio < MIN_CONTROL_TEXT_CONTRAST) {
    const colors = `text ${color} over ${backgroundColor}`;
    blockers.push(`visual-contrast: ${label} ${colors} has contrast ${ratio.toFixed(2)}`);
  }
  return blockers;
}

function hasVisualText({ tag, type, text, value, placeholder }: VisualProbeControl): boolean {
  if (tag === 'input') return !/^(?:checkbox|radio|range|color|image)$/i.test(type ?? '');
  if (tag === 'textarea' || tag === 'select') return true;
  return [text, value, placeholder].some((shown) => shown?.trim());
}
