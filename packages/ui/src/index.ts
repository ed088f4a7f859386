export { cx } from './class-names.ts';
export * from './composer/Composer.tsx';
export * from './composer/FileDropZone.tsx';
export * from './controls/Button.tsx';
export {
  type CascadeItem,
  type CascadeValue,
  CascadingSelect,
  type CascadingSelectProps,
} from './controls/CascadingSelect.tsx';
export * from './controls/Checkbox.tsx';
export * from './controls/Input.tsx';
export * from './controls/SearchableSelect.tsx';
export * from './controls/Select.tsx';
export * from './controls/Spinner.tsx';
export * from './controls/Switch.tsx';
export * from './controls/Tabs.tsx';
export * from './overlays/Dialog.tsx';
export * from './overlays/Menu.tsx';
export * from './overlays/Popover.tsx';
export * from './overlays/questions.ts';
export * from './overlays/registry.ts';
export * from './overlays/Tooltip.tsx';
export { keepUndoInField } from './undo.ts';
export { useSeen } from './use-seen.ts';
