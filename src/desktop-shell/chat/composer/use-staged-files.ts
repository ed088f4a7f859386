// Files that wait in the input until the message is sent.
import { useCallback, useEffect, useRef, useState } from 'react';

export interface StagedFile {
  id: string;
  file: File;
  /** An address in memory; whoever drops the file releases it. */
  previewUrl?: string;
}

export function useStagedFiles() {
  const [files, setFiles] = useState<StagedFile[]>([]);
  const current = useRef(files);
  current.current = files;

  const add = useCallback((file: File) => {
    const isPicture = file.type.startsWith('image/');
    const staged = {
      id: crypto.randomUUID(),
      file,
      ...(isPicture && { previewUrl: URL.createObjectURL(file) }),
    };
    setFiles((before) => [...before, staged]);
  }, []);
  const remove = (removed: readonly StagedFile[]) => {
    release(removed);
    setFiles((before) => before.filter((staged) => !removed.includes(staged)));
  };
  useEffect(() => () => release(current.current), []);
  return { files, add, remove };
}

function release(files: readonly StagedFile[]): void {
  for (const { previewUrl } of files) if (previewUrl) URL.revokeObjectURL(previewUrl);
}
