import { IconButton } from '@kivostrell/ui';
import { RefreshCw } from 'lucide-react';

export function RefreshModelsButton(props: {
  title: string;
  loading: boolean;
  disabled?: boolean;
  onClick(): void;
}) {
  const { title, loading, ...button } = props;
  return (
    <IconButton
      {...button}
      icon={RefreshCw}
      size="sm"
      label={title}
      isBusy={loading}
      className="-m-1"
    />
  );
}
