import type { Props } from '../registry/types.ts';

/**
 * What the shell asks the stage to show. Functions and elements don't fit into an address: a variant goes by its name.
 */
export interface StageRequest {
  id: string;
  variant?: string;
  /** What the controls have changed. */
  edits?: Props;
  /** Another number draws the entry anew. */
  run?: number;
}

export const stageAddress = (request: StageRequest): string =>
  `${location.pathname}?stage#${encodeURIComponent(JSON.stringify(request))}`;

/** Also takes a bare id, for an address that is typed. */
export function readStageRequest(hash: string): StageRequest {
  const text = decodeURIComponent(hash.slice(1));
  return text.startsWith('{') ? (JSON.parse(text) as StageRequest) : { id: text };
}
