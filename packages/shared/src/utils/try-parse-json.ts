const LONG_INTEGER = /^-?\d{16,}$/;
/** Looking at each value takes several times as long, so it is done only where such an integer stands outside a text. */
const MAY_BE_ROUNDED = /(?:^|[^\d."])(?:9\d{15}|\d{17})/;

/** The ids of some services have more digits than a number can hold, and would come out as another's. */
const keepDigits = (_key: string, value: unknown, { source = '' }: { source?: string } = {}): unknown =>
  LONG_INTEGER.test(source) && String(value) !== source ? source : value;

/** Nothing for a text that is no JSON. An integer that would be rounded comes as a text. */
export function tryParseJson(text: string): unknown {
  try {
    return MAY_BE_ROUNDED.test(text) ? JSON.parse(text, keepDigits) : JSON.parse(text);
  } catch {
    return undefined;
  }
}
