import { Tabs as Base } from '@base-ui/react/tabs';
import type { ReactNode } from 'react';
import { cx } from '../class-names.ts';

export interface TabsProps<Value extends string> {
  /** The accessible name of the tab list. */
  label: string;
  tabs: readonly { value: Value; label: ReactNode; disabled?: boolean }[];
  value: Value;
  onChange(value: Value): void;
  look?: 'segmented' | 'underline';
  className?: string;
  listClassName?: string;
  /** One `TabPanel` per tab. */
  children?: ReactNode;
}

export function Tabs<Value extends string>(props: TabsProps<Value>) {
  const { label, tabs, value, onChange, look = 'segmented' } = props;
  return (
    <Base.Root value={value} onValueChange={(next) => onChange(next)} className={props.className}>
      <Base.List aria-label={label} data-look={look} className={cx('ui-tabs', props.listClassName)}>
        {tabs.map((tab) => (
          <Base.Tab key={tab.value} value={tab.value} disabled={tab.disabled} className="ui-tab">
            {tab.label}
          </Base.Tab>
        ))}
      </Base.List>
      {props.children}
    </Base.Root>
  );
}

export const TabPanel = Base.Panel;
