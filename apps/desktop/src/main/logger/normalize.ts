const DEEPEST = 4;

/** Plain JSON data for a log entry; errors keep their message and cause, which JSON alone would drop. */
export function normalizeLogValue(value: unknown, depth = 0): unknown {
  if (depth > DEEPEST) return '[truncated]';
  if (typeof value !== 'object' || value === null) return value;
  if (value instanceof Error) return normalizeError(value, depth);
  if (Array.isArray(value)) return value.map((item) => normalizeLogValue(item, depth + 1));
  return Object.fromEntries(Object.entries(value).map(([key, item]) => [key, normalizeLogValue(item, depth + 1)]));
}

export function normalizeMeta(meta: unknown): Record<string, unknown> {
  if (!meta) return {};
  const value = normalizeLogValue(meta);
  return typeof value === 'object' && value !== null && !Array.isArray(value)
    ? (value as Record<string, unknown>)
    : { meta: value };
}

function normalizeError(error: Error & { code?: unknown }, depth: number): Record<string, unknown> {
  const { name, message, code, cause, stack } = error;
  return {
    name,
    message,
    ...(code === undefined ? {} : { code }),
    ...(cause === undefined ? {} : { cause: normalizeLogValue(cause, depth + 1) }),
    ...(stack ? { stack } : {}),
  };
}
