/*
 * Draws the background tasks of a session and, below them, a badge for each label entry whose
 * label is known. Entries are strings: they are parsed into id and value, looked up in the
 * flattened label tree, and formatted again when a value changes. Each edit hands a complete new
 * list to onSessionLabelsChange.
 */
import { flattenLabels, formatLabelEntry, parseLabelEntry } from '@velto/shared/labels/tree';
import { useAtom } from 'jotai';
import { memo, useMemo } from 'react';
import { addedLabelAtom } from '../../../atoms/overlays.ts';
import { useAppShellContext } from '../../../context/AppShellContext.tsx';
import { useDynamicStack } from '../../../hooks/layout/badge-stack.ts';
import { LabelBadge } from '../../entities/labels/LabelBadges.tsx';
import { ActiveTasksBar } from './ActiveTasksBar.tsx';

interface ActiveOptionBadgesProps {
  sessionId: string;
  sessionLabels?: string[];
}

/** The row above the input: what runs in the background, and the chat's labels. */
export const ActiveOptionBadges = memo(function ActiveOptionBadges(props: ActiveOptionBadgesProps) {
  const { sessionId, sessionLabels = [] } = props;
  const [added, setAdded] = useAtom(addedLabelAtom);
  // The atom is shared between chats, so a label added in another session must not open a badge
  // here.
  const autoOpenLabelId = added?.sessionId === sessionId ? added.labelId : undefined;
  const { labels, onSessionLabelsChange } = useAppShellContext();
  const byId = useMemo(() => new Map(flattenLabels(labels).map((label) => [label.id, label])), [labels]);
  const stack = useDynamicStack({ gap: 8, minVisible: 20 });
  // By position: an entry of an unknown label is not drawn, and yet written back.
  const shown = sessionLabels.map(parseLabelEntry).flatMap(({ id, rawValue }, index) => {
    // With entries a, x, b and x unknown, shown holds a at index 0 and b at index 2. Removing b
    // then cuts position 2 and leaves x alone, where its place in shown, 1, would have cut x.
    const label = byId.get(id);
    return label ? [{ label, rawValue, index }] : [];
  });
  // Callers pass copies made by with and toSpliced, so sessionLabels itself is never mutated.
  const change = (entries: string[]) => onSessionLabelsChange(sessionId, entries);
  return (
    <>
      <ActiveTasksBar sessionId={sessionId} />
      {shown.length > 0 && (
        <div ref={stack} className="mb-0.5 flex overflow-hidden p-0.5">
          {shown.map(({ label, rawValue, index }) => (
            <div key={`${label.id}-${index}`} className="bg-paper flex shrink-0 rounded-md">
              <LabelBadge
                label={label}
                value={rawValue}
                onAutoOpen={label.valueType && label.id === autoOpenLabelId ? () => setAdded(null) : undefined}
                onValueChange={(value) => change(sessionLabels.with(index, formatLabelEntry(label.id, value)))}
                onRemove={() => change(sessionLabels.toSpliced(index, 1))}
              />
            </div>
          ))}
        </div>
      )}
    </>
  );
});
