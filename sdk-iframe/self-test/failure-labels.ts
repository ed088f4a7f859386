// Labels and figures that name failures without reporting one: "0 failed", "Error rate: 2%"; and
// those that name a state of the app's items, not of its own work.

/** A status code is no figure: "Failed: 404" reports a failure. */
const figure = String.raw`(?![45]\d\d\b)\d[\d.,]*%?`;
const separator = String.raw`[\t,;|·/()，；、（）]`;
/** The end of a cell, or the next label with its own figure. */
const figureEnd = String.raw`(?=\s*[个次条项件]?[^\S\n]*(?:$|${separator}|[^\s\d:：]+[ :：]*\d))`;
const goodOutcome = 'passed|succeeded|success(?:ful)?|completed?';

const labels = new RegExp(
  [
    // "No error", "0 failed", "0 of 12 tests failed"
    String.raw`(?<![\w.,])(?:no|0|zero) (?:error|exception|failure|(?:of \d+ )?(?:[a-z]+ )?failed)\b(?!:| to\b)`,
    String.raw`\b(?:error|exception|failure)[ -](?:bars?|budget|correction|count|free|margin|percentage|rate|trend)\b`,
    // "Error handling request" is a message, but a heading ends here.
    String.raw`\b(?:error|exception)[ -](?:handling|log)[^\S\n]*$`,
    String.raw`\b(?:absolute|human|margin of|percent(?:age)?|relative|squared|standard|trial and) error\b(?!\s*:\s*[a-z])`,
    // "Failed logins: 3", "3 failed jobs", "Retry failed uploads"
    String.raw`(?<=^\W*|\d\s+|\b(?:all|recent|retry|show|total|view)\s+)failed (?:login )?[a-z]+[a-rt-z]s\b(?!\s*:\s*[^\s\d])`,
    // "Failed: 3", "Passed 12 Failed 3"
    String.raw`(?<=(?:^|${separator}|\d)[^\S\n]*)failed[\s:(]{0,3}${figure}${figureEnd}`,
    // "3 failed", "12 passed, 3 failed"; but not "Loaded 5 of 8 feeds, 3 failed"
    String.raw`(?<=^\W*|\b(?:${goodOutcome}|pending|running|skipped)\W+)${figure}\s+failed\b(?=\W*(?:$|\d))`,
    '失败(?:率|次数(?!过)|数量|总数|任务|记录)',
    String.raw`失败[\s:：(（]{0,3}${figure}${figureEnd}`,
  ].join('|'),
  'gim',
);

const cellOf = (words: string) => String.raw`(?<=(?:^|\t)[^\S\n]*)(?:${words})(?=[^\S\n]*(?:$|\t))`;
const goodOutcomeCell = new RegExp(cellOf(goodOutcome), 'im');
const failedCell = new RegExp(cellOf('failed'), 'gim');

/** Also at the end of a row, and with a count: "#12 Shipped", "Processing (3)". */
const stateOf = (words: string) =>
  String.raw`(?<=^|\s)(?:${words})[^\S\n]*[(（:：]?[^\S\n]*\d*[)）]?(?=[^\S\n]*(?:$|\t))`;
const otherState = new RegExp(
  stateOf('[待未已]处理|已完成|completed|delivered|done|pending|resolved|shipped'),
  'im',
);
const processingState = new RegExp(stateOf('处理中|processing'), 'gim');

export function removeFailureLabels(text: string): string {
  const rest = text.replace(labels, '');
  // Next to "Passed", a lone "Failed" is a filter, or the state of an item.
  return goodOutcomeCell.test(text) ? rest.replace(failedCell, '') : rest;
}

/** Next to "Shipped", a lone "Processing" is a column, a filter, or the state of an order. */
export const removeStateLabels = (text: string): string =>
  otherState.test(text) ? text.replace(processingState, '') : text;
