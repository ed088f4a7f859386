// Recognizes Python scripts that only calculate: they reach no file, program or network.

/** Their names lead no further. */
const imports =
  /^[ \t]*(import math|from math import [a-z\d, ]+|from datetime import ((date|datetime|time|timedelta)(, )?)+|from decimal import Decimal|from fractions import Fraction|from statistics import ((mean|median|mode|stdev|variance)(, )?)+)[ \t]*$/gm;
/** What leads from a value to the interpreter and its modules. The rest of them have underscores. */
const ways =
  /\b(import|open|exec|eval|compile|getattr|setattr|delattr|vars|globals|locals|breakpoint|help|license|credits|copyright)\b|__|\.\s*\w*_|\b(gi|cr|ag|tb|f)_\w|coding[:=]/;

/** Python takes names in any form of their letters. */
export const onlyCalculates = (code: string): boolean =>
  !ways.test(code.normalize('NFKC').replace(imports, ''));
