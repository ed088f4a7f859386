// The desktop adds its own elements to an app's entry page, on the line that holds the head. That
// shifts the columns of errors further on in this line, which are converted back for the app's log.

interface AddedHead {
  /** Within the app's folder. */
  path: string;
  line: number;
  length: number;
}

const addedHeads = new Map<string, AddedHead>();

/** `served` is the page with the added elements. */
export function rememberAddedHead(appId: string, path: string, html: string, served: string): void {
  // A page without a head is wrapped as a whole.
  const start = served.indexOf(html);
  if (start >= 0) return void addedHeads.set(appId, { path, line: 1, length: start });
  let shared = 0;
  while (html[shared] === served[shared]) shared++;
  const line = html.slice(0, shared).split('\n').length;
  addedHeads.set(appId, { path, line, length: served.length - html.length });
}

/** The error with columns as in the app's own file. */
export function withSourceColumns<
  Sample extends { url?: string; line?: number; col?: number; stack?: string },
>(appId: string, sample: Sample): Sample {
  const head = addedHeads.get(appId);
  if (!head) return sample;
  const convert = (file: string, line: number, col: number) => {
    const isPage = file.replace(/[?#].*/, '').endsWith(`/${head.path}`);
    return isPage && line === head.line && col > head.length ? col - head.length : col;
  };
  const { url, line, col, stack } = sample;
  return {
    ...sample,
    ...(url && line && col && { col: convert(url, line, col) }),
    ...(stack && {
      stack: stack.replace(
        /(?<![^\s(])([^\s(]+):(\d+):(\d+)/g,
        (_, file, row, column) => `${file}:${row}:${convert(file, Number(row), Number(column))}`,
      ),
    }),
  };
}
