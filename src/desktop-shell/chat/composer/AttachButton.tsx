import { IconButton } from '@kivostrell/ui';
import { Paperclip } from 'lucide-react';
import { type ClipboardEvent, useRef } from 'react';
import { useT } from '../../../store/translate.ts';
import { focusComposer } from './focus.ts';

export function AttachButton(props: { className: string; onFiles(files: File[]): void }) {
  const t = useT();
  const picker = useRef<HTMLInputElement>(null);
  return (
    <>
      <IconButton
        icon={Paperclip}
        label={t('composer.attachFiles')}
        className={props.className}
        onClick={() => picker.current?.click()}
      />
      <input
        ref={picker}
        type="file"
        multiple
        hidden
        onChange={(event) => {
          props.onFiles([...(event.target.files ?? [])]);
          // Reset, so that choosing the same file again fires a change event.
          event.target.value = '';
          focusComposer();
        }}
      />
    </>
  );
}

/** Takes the files of a paste. Text is left to the input. */
export function takePastedFiles(event: ClipboardEvent, onFiles: (files: File[]) => void): void {
  const { files, types } = event.clipboardData;
  // Office programs put an image of the copied text on the clipboard too.
  const isText = types.includes('text/plain') && types.includes('text/html');
  if (files.length === 0 || isText) return;
  event.preventDefault();
  onFiles([...files]);
}
