const END_DISTANCE = 20;
/** On the way down: the end of a streamed answer moves on while the reader scrolls towards it. */
const CATCH_DISTANCE = 120;

export interface Move {
  /** In pixels downwards. */
  by: number;
  hiddenBelow: number;
  isByReader: boolean;
}

/**
 * Whether a view goes on following its end after it was moved. Away from there it parts only with the reader: cards
 * that come, go and fold move it too, and tell of it when the text has long grown on.
 */
export function isFollowing(before: boolean, { by, hiddenBelow, isByReader }: Move): boolean {
  if (hiddenBelow < (by > 0 ? CATCH_DISTANCE : END_DISTANCE)) return true;
  return before && !(by < 0 && isByReader);
}
