import type { RequestedChange } from '../../permissions/permission-request.ts';
import type { ToolInput } from './input.ts';

function replacementsIn(fields: ToolInput | null): RequestedChange[] {
  const pairs = [
    [fields?.oldText, fields?.newText],
    [fields?.old_string, fields?.new_string],
  ];
  return pairs.flatMap(([original = '', modified]) =>
    typeof original === 'string' && typeof modified === 'string' ? [{ original, modified }] : [],
  );
}

/**
 * Read from the input that will run: the call in the history is as the model wrote it, before its backend reshaped it.
 * Every form of an edit is shown, so that none can stand in front of another.
 */
export function requestedChanges(toolName: string, input: ToolInput): RequestedChange[] {
  if (toolName === 'Write') return typeof input.content === 'string' ? [{ modified: input.content }] : [];
  const listed = Array.isArray(input.edits) ? input.edits.flatMap(replacementsIn) : [];
  const repeatsFirst = ({ original, modified }: RequestedChange) =>
    original === listed[0]?.original && modified === listed[0]?.modified;
  return [...listed, ...replacementsIn(input).filter((change) => !repeatsFirst(change))];
}
