/*
 * Draws the small bar that shows the place among the search matches and steps up or down through
 * them. It keeps no state: the position and both steps come from its parent, and the hotkeys shown
 * on the buttons are looked up by action name.
 */
import { FLOATING_SURFACE, cn, IconButton } from '@velto/ui';
import { ChevronDown, ChevronUp } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { useHotkeyLabel } from '../../../actions/registry.tsx';

interface MatchStepperProps {
  count: number;
  /**
   * Counts from zero, while the reader sees one more: index 4 of 5 matches reads "5 / 5".
   */
  index: number;
  goToNextMatch: () => void;
  goToPrevMatch: () => void;
}

/** A narrow window has no margin for it to float in. */
const PLACE = 'max-md:mx-3 max-md:my-1 max-md:self-end md:absolute md:top-2 md:right-4';

export function MatchStepper({ count, index, goToNextMatch, goToPrevMatch }: MatchStepperProps) {
  const { t } = useTranslation();
  // A missing label may come as null, which becomes undefined here.
  const previousKey = useHotkeyLabel('chat.prevSearchMatch') ?? undefined;
  const nextKey = useHotkeyLabel('chat.nextSearchMatch') ?? undefined;
  return (
    <div className={cn(FLOATING_SURFACE, 'z-10 flex items-center p-0.5 pl-2.5 shadow-sm', PLACE)}>
      <span role="status" className="text-muted tabular mr-1 text-sm">{`${index + 1} / ${count}`}</span>
      <IconButton
        icon={<ChevronUp />}
        label={t('chat.previousMatch')}
        hotkey={previousKey}
        side="bottom"
        onClick={goToPrevMatch}
      />
      <IconButton
        icon={<ChevronDown />}
        label={t('chat.nextMatch')}
        hotkey={nextKey}
        side="bottom"
        onClick={goToNextMatch}
      />
    </div>
  );
}
