/*
 * Puts two buttons in the shell's top bar: the bell, left out while it has nothing to list, and
 * the button that opens the canvas.
 */
import { IconButton } from '@velto/ui';
import { useAtomValue } from 'jotai';
import { Waypoints } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { useActionRegistry } from '../../../../actions/registry.tsx';
import { waitingAirNodeCountAtom } from '../../../../atoms/air-activity.ts';
import { AirNotifications, CountMark } from './AirNotifications.tsx';

/** In the shell's top bar: the way to the canvas, and what goes on there. */
export function CanvasButtons() {
  const { t } = useTranslation();
  // The button runs the registered action and shows its hotkey, so click and key lead to the same
  // handler.
  const registry = useActionRegistry();
  // Counts nodes that wait, whereas the badge on the bell counts unread notifications; the two
  // numbers can differ.
  const waiting = useAtomValue(waitingAirNodeCountAtom);
  return (
    <>
      <AirNotifications hideWhenEmpty />
      <IconButton
        icon={<Waypoints />}
        label={t('air.canvas')}
        hotkey={registry.getHotkeyDisplay('app.canvas') ?? undefined}
        side="bottom"
        className="relative md:w-auto md:gap-1.5 md:px-2"
        onClick={() => registry.execute('app.canvas')}
      >
        <span className="text-muted max-md:hidden">{t('air.canvas')}</span>
        <CountMark count={waiting} />
      </IconButton>
    </>
  );
}
