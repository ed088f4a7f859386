/** Less than this is no answer worth asking for. */
const shortestAnswer = 1_000;

/**
 * The output limit that a provider names when it refuses a request for `asked` tokens, or undefined
 * if the refusal has another reason.
 */
export function readOutputLimit(message: string, asked: number): number | undefined {
  if (!/max\w{0,20}[_ ]tokens|completion tokens|in the (completion|output)/i.test(message)) {
    return undefined;
  }
  const numbers = Array.from(message.matchAll(/\d[\d,]*/g), ([text]) =>
    Number(text.replaceAll(',', '')),
  );
  const others = numbers.filter((number) => number !== asked && !numbers.includes(number - asked));
  if (!/context/i.test(message)) {
    return findLargest(others.filter((number) => number < asked));
  }
  // The input and the answer share the context.
  const context = findLargest(others) ?? 0;
  const input = findLargest(others.filter((number) => number < context)) ?? context / 2;
  return findLargest([context - input].filter((number) => number < asked));
}

function findLargest(numbers: number[]): number | undefined {
  const largest = Math.max(0, ...numbers);
  return largest >= shortestAnswer ? Math.floor(largest) : undefined;
}
