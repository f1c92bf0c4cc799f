import { parseWhen, unquote, type WhenComparison } from '@velto/shared/tasks/when';

/** `right` is the bare value, without quotes. */
export type WhenRow = WhenComparison;

/** A guard holds when all rows of one group do. One that the rows can't say stays as it was written. */
export type WhenDraft = { groups: WhenRow[][] } | { unparsed: string };

/** Guards know no escapes, and quotes around a reference would keep the line feed at the end of its value. */
const survivesQuoting = ({ right = '' }: WhenComparison) => !/"|\$\{/.test(unquote(right));

export function whenDraftFromString(text: string): WhenDraft {
  const parsed = parseWhen(text);
  if ('error' in parsed || !parsed.anyOf.flat().every(survivesQuoting)) return { unparsed: text };
  return {
    groups: parsed.anyOf.map((group) => group.map((row) => ({ ...row, right: row.right && unquote(row.right) }))),
  };
}

function writeRow({ negated, left, op, right = '' }: WhenRow): string {
  const operand = `${negated ? '!' : ''}${left.trim()}`;
  return op ? `${operand} ${op} "${right}"` : operand;
}

export function whenDraftToString(draft?: WhenDraft): string | undefined {
  if (!draft) return undefined;
  if ('unparsed' in draft) return draft.unparsed.trim() || undefined;
  const groups = draft.groups.map((rows) =>
    rows
      .filter(({ left }) => left.trim())
      .map(writeRow)
      .join(' && '),
  );
  return groups.filter(Boolean).join(' || ') || undefined;
}
