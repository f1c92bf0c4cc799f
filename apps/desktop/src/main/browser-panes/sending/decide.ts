import { onlyQueries } from './graphql.ts';
import { isOfSameKind, isRepeated } from './same-sending.ts';
import { changesNothing, type Sending } from './sending.ts';

/** What led to a request of a page in whose window an agent has acted. */
export interface Past {
  /** When the agent last did something. */
  actedAt: number;
  /** What the user has said to all that this act sends; undefined before they were asked. */
  isActAllowed: boolean | undefined;
  /** That act has pressed what reads like "Buy" or "Delete", and nobody was asked. */
  isActRisky: boolean;
  /** When the user themselves pressed something there. */
  pressedAt: number;
  /** What the page sent by itself before the agent's first act. */
  own: readonly Sending[];
  /** The addresses that were open in the window. */
  pages: readonly string[];
  /** What the user has allowed in this chat. */
  allowed: readonly Sending[];
  /** With other numbers and texts, too. */
  allowedKinds: readonly Sending[];
  /** Texts that the agent has put into fields. */
  typed: readonly string[];
}

export interface Wish {
  sending: Sending;
  /** The body as it is sent. */
  text: string | null | undefined;
  /** For a beacon no page waits. */
  isAwaited: boolean;
}

type Decision = 'send' | 'ask' | 'refuse';

/** In which a page answers to what an agent does. */
export const ACT_MS = 10_000;
/** In which a page sends what its user has asked for; drafts are saved some seconds after the last key. */
export const PRESS_MS = 10_000;

/** Scripts can wait, and pages send again what was refused: so nothing passes for coming late or while a page loads. */
export function decide(past: Past, { sending, text, isAwaited }: Wish, now: number): Decision {
  const { actedAt, isActAllowed, isActRisky, pressedAt, own, pages, allowed, allowedKinds, typed } = past;
  const isOfAct = now - actedAt < ACT_MS;
  const isFree =
    (isOfAct && isActAllowed) ||
    now - pressedAt < PRESS_MS ||
    (changesNothing(sending) && !(isOfAct && isActRisky)) ||
    onlyQueries(sending, text) ||
    own.some((before) => isOfSameKind(before, sending, typed, pages)) ||
    allowedKinds.some((before) => isOfSameKind(before, sending, typed)) ||
    allowed.some((before) => isRepeated(before, sending));
  if (isFree) return 'send';
  return isAwaited && isOfAct && isActAllowed === undefined ? 'ask' : 'refuse';
}
