import { TurnCard, type TurnCardProps } from '@velto/ui';
import { useState } from 'react';

/** A turn card that remembers by itself which of its steps are folded open. */
export function FoldingTurnCard(
  props: Omit<TurnCardProps, 'expandedActivityGroups' | 'onExpandedActivityGroupsChange'>,
) {
  const [groups, setGroups] = useState(new Set<string>());
  return (
    <TurnCard isLastResponse {...props} expandedActivityGroups={groups} onExpandedActivityGroupsChange={setGroups} />
  );
}
