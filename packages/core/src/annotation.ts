interface TextPositionSelector {
  type: 'text-position';
  start: number;
  end: number;
}

export interface TextQuoteSelector {
  type: 'text-quote';
  exact: string;
  prefix?: string;
  suffix?: string;
}

type AnnotationSelector = TextPositionSelector | TextQuoteSelector;

interface AnnotationTarget {
  source: { sessionId: string; messageId: string };
  selectors: AnnotationSelector[];
}

interface AnnotationBody {
  type: string;
  [key: string]: unknown;
}

/** A user's mark on a passage of a message, kept inside that message. */
export interface AnnotationV1 {
  id: string;
  schemaVersion: 1;
  createdAt: number;
  updatedAt?: number;
  intent?: string;
  motivation?: string;
  body?: AnnotationBody[];
  target: AnnotationTarget;
  style?: { color?: string; [key: string]: unknown };
  /** Free room for features built on annotations, such as the note of a follow-up. */
  meta?: Record<string, unknown>;
}

const isObject = (value: unknown): value is object => typeof value === 'object' && value !== null;

function isSelector(value: unknown): value is AnnotationSelector {
  if (!isObject(value)) return false;
  const { exact = '', prefix = '', suffix = '', start = 0, end = 0 } = value as Record<string, unknown>;
  return [exact, prefix, suffix].every((text) => typeof text === 'string') && [start, end].every(Number.isFinite);
}

/** Other programs write session files, too, and one odd mark would take the chat's whole screen down. */
export function isAnnotation(value: unknown): value is AnnotationV1 {
  if (!isObject(value)) return false;
  const { id, target, body = [] } = value as Partial<AnnotationV1>;
  const selectors: unknown = target?.selectors;
  const isPlaced = Array.isArray(selectors) && selectors.length > 0 && selectors.every(isSelector);
  return typeof id === 'string' && isPlaced && Array.isArray(body) && body.every(isObject);
}
