import { parseRecord } from '../../contracts/records.ts';
import { APP_FRAMES_ADDRESS } from '../core/shell-address.ts';

/** What apps write to their console may be the user's data, so a bundle only says that they did. */
export function omitAppMessages(log: string): string {
  return log
    .split('\n')
    .map((line) => {
      if (!line.includes('runtime_exception') && !line.includes(APP_FRAMES_ADDRESS)) return line;
      const record = parseRecord(line);
      const isOfApp =
        record?.type === 'runtime_exception' ||
        String(record?.source_id).startsWith(APP_FRAMES_ADDRESS);
      return isOfApp ? JSON.stringify({ ...record, message: '[APP_MESSAGE]' }) : line;
    })
    .join('\n');
}
