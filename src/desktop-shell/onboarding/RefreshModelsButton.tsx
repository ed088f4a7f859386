import { Icon } from '../Icon.tsx';

export function RefreshModelsButton(props: {
  title: string;
  loading: boolean;
  disabled?: boolean;
  onClick(): void;
}) {
  const { title, loading, disabled = false, onClick } = props;
  return (
    <button
      type="button"
      title={title}
      aria-label={title}
      disabled={loading || disabled}
      className={`icon-button -mx-1 -my-1.5 ${disabled && !loading ? 'opacity-40' : ''}`}
      onClick={onClick}
    >
      <Icon
        name="refresh"
        className={`size-3.5 ${loading ? 'animate-[spin_0.8s_linear_infinite]' : ''}`}
      />
    </button>
  );
}
