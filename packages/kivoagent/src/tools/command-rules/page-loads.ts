// Finds the pages that a Python or Node script only loads, as opposed to addresses that it sends something to.

const address = String.raw`(?<quote>['"])(?<address>https?:\/\/[^'"\s\\{}]+)\k<quote>`;
const assignment = new RegExp(
  String.raw`^[ \t]*(?:const |let )?(?<name>\w+)[ \t]*=[ \t]*${address}[ \t]*;?[ \t]*$`,
  'gm',
);
const text = String.raw`(?:'[^'\n]*'|"[^"\n]*")`;
const options = String.raw`(?:\s*,\s*(?:timeout\s*=\s*\d+|headers\s*=\s*\{(?:\s*${text}\s*:\s*${text}\s*,?)*\s*\}))*`;
const call = new RegExp(
  String.raw`\b(?:urlopen|Request|requests\.get|fetch)\(\s*(?:(?<name>\w+)|${address})(?<options>${options})\s*\)`,
  'g',
);
/** Ways to add something to a request later. */
const addition = /\.data\s*=|add_header|\.headers/;

/** The script without them. `isHarmless` judges an address, or a text that goes along with it. */
export function withoutPageLoads(script: string, isHarmless: (text: string) => boolean): string {
  const names = new Set<string>();
  const rest = script
    .replace(assignment, (all, ...found) => {
      const { name = '', address = '' } = found.at(-1);
      if (!isHarmless(address)) return all;
      names.add(name);
      return '';
    })
    .replace(call, (all, ...found) => {
      const { name, address, options } = found.at(-1);
      const isPlain = name === undefined ? isHarmless(address) : names.has(name);
      return isPlain && (!options || isHarmless(options)) ? 'load()' : all;
    });
  const isUsedElsewhere = [...names].some((name) => new RegExp(`\\b${name}\\b`).test(rest));
  return isUsedElsewhere || addition.test(rest) ? script : rest;
}
