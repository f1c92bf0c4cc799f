/** Undefined for a text that is no JSON. */
export function tryParseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

export const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

/** The record or list that a text holds, if it holds one. */
export function parseJsonContainer(text: string): object | undefined {
  const trimmed = text.trim();
  return /^[[{]/.test(trimmed) ? (tryParseJson(trimmed) as object | undefined) : undefined;
}

/** Opens up JSON that stands as text inside JSON, as tools like to answer. */
export function deepParseJson(value: unknown): unknown {
  if (typeof value === 'string') {
    const parsed = parseJsonContainer(value);
    return parsed ? deepParseJson(parsed) : value;
  }
  if (Array.isArray(value)) return value.map(deepParseJson);
  if (!isRecord(value)) return value;
  return Object.fromEntries(Object.entries(value).map(([key, member]) => [key, deepParseJson(member)]));
}
