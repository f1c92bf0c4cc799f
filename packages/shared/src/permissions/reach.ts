import { PERMISSION_MODE_ORDER, type PermissionMode } from './mode-types.ts';

/**
 * How far words reach: the freest mode in which they may start something or tell it anything, unless the user has seen
 * and allowed these very words. For what an agent chose or read it is the agent's own mode. The user's words, and what
 * nobody chose, have no such limit.
 */
export type Reach = PermissionMode | undefined;

/** The words among a session's name, labels, status and folder that agents chose. */
export type AgentWords = Readonly<Record<string, PermissionMode>>;

const rankOf = (mode: PermissionMode) => PERMISSION_MODE_ORDER.indexOf(mode);

export const isFreer = (mode: PermissionMode, reach: Reach): boolean =>
  reach !== undefined && rankOf(mode) > rankOf(reach);

export const withinReach = <Mode extends PermissionMode | undefined>(mode: Mode, reach: Reach): Mode | PermissionMode =>
  mode && reach && isFreer(mode, reach) ? reach : mode;

/** Of words that are put together. */
export function shortestReach(reaches: Iterable<Reach>): Reach {
  const limits = [...reaches].filter((reach) => reach !== undefined);
  return limits.toSorted((one, other) => rankOf(one) - rankOf(other))[0];
}

/** Of a text, or of several. */
export const reachOf = (texts: unknown, words: AgentWords = {}): Reach =>
  shortestReach([texts].flat().map((text) => (Object.hasOwn(words, String(text)) ? words[String(text)] : undefined)));

interface Worded {
  name?: string;
  labels?: string[];
  sessionStatus?: string;
  workingDirectory?: string;
  agentWords?: AgentWords;
}

const wordsOf = ({ name = '', labels = [], sessionStatus = '', workingDirectory = '' }: Worded) =>
  [name, ...labels, sessionStatus, workingDirectory].filter(Boolean);

/** Whoever changes a session chose the words that it had not had before. */
export function agentWordsAfter(before: Worded, after: Worded, chosenBy: Reach): AgentWords | undefined {
  const known = new Set(wordsOf(before));
  const reaches = wordsOf(after).flatMap((word) => {
    const reach = known.has(word) ? reachOf(word, before.agentWords) : chosenBy;
    return reach ? [[word, reach] as const] : [];
  });
  return reaches.length > 0 ? Object.fromEntries(reaches) : undefined;
}
