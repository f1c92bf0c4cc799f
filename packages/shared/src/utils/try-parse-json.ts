const LONG_INTEGER = /^-?\d{16,}$/;

/** The ids of some services have more digits than a number can hold, and would come out as another's. */
const keepDigits = (_key: string, value: unknown, { source = '' }: { source?: string } = {}): unknown =>
  LONG_INTEGER.test(source) && String(value) !== source ? source : value;

/** Nothing for a text that is no JSON. An integer that would be rounded comes as a text. */
export function tryParseJson(text: string): unknown {
  try {
    return /\d{16}/.test(text) ? JSON.parse(text, keepDigits) : JSON.parse(text);
  } catch {
    return undefined;
  }
}
