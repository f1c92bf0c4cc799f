export type TriggerKind = 'slash' | 'mention' | 'label';

export interface Trigger {
  kind: TriggerKind;
  /** From the sign to the caret. */
  from: number;
  to: number;
  query: string;
}

/** Files and labels are named in every language, commands in Latin letters. */
const PATTERNS: ReadonlyArray<[TriggerKind, RegExp]> = [
  ['slash', /(?<=^|\s)\/[\w:-]*$/],
  ['label', /(?<=^|\s)#[\p{L}\p{M}\p{N}_/-]*$/u],
  // Last, since a mention may hold spaces and so reach over the other two.
  ['mention', /@[\p{L}\p{M}\p{N}_/.\s-]{0,100}$/u],
];

/** An "@" inside a word, as in a mail address, opens nothing. */
export const isValidMentionTrigger = (text: string, position: number): boolean =>
  position === 0 || (position > 0 && /[\s("']/.test(text[position - 1] ?? ''));

export function findTrigger(text: string, caret: number): Trigger | null {
  const before = text.slice(0, caret);
  for (const [kind, pattern] of PATTERNS) {
    const match = pattern.exec(before);
    if (!match || (kind === 'mention' && !isValidMentionTrigger(before, match.index))) continue;
    return { kind, from: match.index, to: caret, query: match[0].slice(1) };
  }
  return null;
}

/** Puts text in a trigger's place. A pick that writes nothing leaves no stray space either. */
export function replaceTrigger(text: string, { from, to }: Trigger, insert = ''): { text: string; caret: number } {
  const head = text.slice(0, from) + insert;
  if (insert) return { text: head + text.slice(to), caret: head.length };
  const rest = (head + text.slice(to)).trim();
  return { text: rest, caret: Math.min(head.trimStart().length, rest.length) };
}
