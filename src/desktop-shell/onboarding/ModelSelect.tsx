import { SearchableSelect } from '@kivostrell/ui';
import { useT } from '../../store/translate.ts';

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
      label={t('setup.model')}
      value={value}
      items={ids.map((id) => ({ value: id, label: id }))}
      onChange={onChange}
      placeholder={t('setup.selectModel')}
      searchPlaceholder={t('setup.searchModels')}
      emptyText={t('setup.noMatchingModels')}
      createOptionText={(query) => t('setup.addModel', { model: query })}
      onCreateOption={onChange}
      maxMenuHeight={260}
    />
  );
}
