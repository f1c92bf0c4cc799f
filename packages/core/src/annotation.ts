export interface TextPositionSelector {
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

export type AnnotationSelector = TextPositionSelector | TextQuoteSelector;

export interface AnnotationTarget {
  source: { sessionId: string; messageId: string };
  selectors: AnnotationSelector[];
}

export interface AnnotationBody {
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
