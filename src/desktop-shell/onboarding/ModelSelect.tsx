import { useT } from '../../store/ui/ui-store.ts';
import { SearchableSelect } from '../SearchableSelect.tsx';

/** A model that the list lacks can be typed in. */
export function ModelSelect(props: {
  value: string;
  choices: readonly string[];
  onChange(model: string): void;
}) {
  const { value, choices, onChange } = props;
  const t = useT();
  const ids = value && !choices.includes(value) ? [value, ...choices] : choices;
  return (
    <SearchableSelect
      label={t.model}
      value={value}
      items={ids.map((id) => ({ value: id, label: id }))}
      onChange={onChange}
      placeholder={t.selectModel}
      searchPlaceholder={t.searchModels}
      emptyText={t.noMatchingModels}
      createOptionText={(query) => t.addModel.replace('%s', () => query)}
      onCreateOption={onChange}
      maxMenuHeight={260}
    />
  );
}
