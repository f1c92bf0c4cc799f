/** One answer of a fake model server. What is absent is left out of the answer. */
export interface ScriptedTurn {
  /** Streamed in pieces of `pieceSize` characters. */
  text?: string;
  thinking?: string;
  /** Several calls in one answer run side by side. */
  tools?: { name: string; input: Record<string, unknown>; id?: string }[];
  /** Why the model ended, where that isn't plain from the rest. */
  stopReason?: string;
  /** What a "refusal" was about. */
  refusedFor?: string;
  /** An error answer instead of a message, as in 401, 429 or 529. */
  status?: number;
  errorMessage?: string;
  headers?: Record<string, string>;
  /** Milliseconds before the first byte, or what it waits for. */
  delay?: number | Promise<unknown>;
  /** Milliseconds between two streamed pieces. */
  pace?: number;
  pieceSize?: number;
  /** Cuts the connection, or goes silent with it open, after this many pieces. */
  cutAfter?: number;
  stallAfter?: number;
  usage?: { input?: number; output?: number; cacheRead?: number; cacheCreation?: number };
}

/** A request as the server received it; `body` is its parsed JSON. */
export interface RecordedRequest {
  method: string;
  path: string;
  headers: Record<string, string | string[] | undefined>;
  body: Record<string, unknown>;
  at: number;
}

/** Answers a request when no scripted turn waits. */
export type Responder = (request: RecordedRequest) => ScriptedTurn;

export function pieces(text: string, size = 12): string[] {
  const list: string[] = [];
  for (let start = 0; start < text.length; start += size) list.push(text.slice(start, start + size));
  return list;
}
