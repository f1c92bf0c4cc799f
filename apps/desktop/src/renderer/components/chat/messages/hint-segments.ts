/**
 * Cuts a hint template into a flat list of plain text and entity tokens, in the order of the
 * template, so that a caller can draw each kind its own way.
 */
type EntityType = 'source' | 'file' | 'folder' | 'skill';

export type HintSegment =
  | { type: 'text'; content: string }
  | { type: 'entity'; entityType: EntityType; label: string; provider?: string };

/**
 * The outer group captures, so split keeps the tokens and puts them at odd indexes. The inner
 * groups must stay non-capturing, or that alternation would break.
 */
const TOKEN = /(\{(?:source|file|folder|skill)(?::[^}]+)?\})/;

/** "{source:Gmail}" reads "Gmail", "{folder}" reads "folder". */
function parseToken(token: string): HintSegment {
  // Only the first colon divides: "file:a:b" gives "file" and "a:b".
  const [entityType, label] = token.slice(1, -1).split(/:(.+)/s) as [EntityType, string?];
  const provider = entityType === 'source' ? label?.toLowerCase() : undefined;
  return { type: 'entity', entityType, label: label ?? entityType, provider };
}

export function parseHintTemplate(template: string): HintSegment[] {
  return template.split(TOKEN).flatMap((part, index): HintSegment[] => {
    if (index % 2 === 1) return [parseToken(part)];
    return part ? [{ type: 'text', content: part }] : [];
  });
}
