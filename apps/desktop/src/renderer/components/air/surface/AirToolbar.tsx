/*
 * Draws the main toolbar at the bottom of the plane and registers the actions for a new chat and
 * for search. Creating and showing all go through the plane commands, undo and redo through the
 * canvas, and the side panels through an atom shared with the panels themselves. Only whether the
 * search is open is kept locally. The bar's styles and divider are exported, so that the selection
 * bar looks the same.
 */
import { cn, FLOATING_SURFACE, Hint, IconButton } from '@velto/ui';
import { useAtom } from 'jotai';
import { List, Maximize, MessageSquarePlus, Redo2, Search, SquarePlus, Trash2, Undo2 } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useAction, useHotkeyLabel } from '../../../actions/registry.tsx';
import { airPanelAtom } from '../../../atoms/air.ts';
import { hasOpenOverlay } from '../../../lib/focus/overlays.ts';
import { Button } from '../../ui/button.tsx';
import { useAir } from '../air-context.ts';
import { AirPalette } from '../palette/AirPalette.tsx';
import { usePlaneCommands } from '../plane/plane-commands.ts';
import { AirSearch } from './AirSearch.tsx';

/**
 * Leaves out the vertical position, which each bar adds itself: bottom-3 here and bottom-15 for
 * the selection bar, which therefore stands above this one.
 */
export const BAR = cn(
  FLOATING_SURFACE,
  'absolute inset-x-0 mx-auto flex w-fit items-center gap-0.5 rounded-xl p-1 select-none',
);
export const BAR_BUTTON = 'size-8 rounded-lg';
/**
 * For buttons with a text beside the icon. On small screens that text is left to screen readers
 * only.
 */
const LABELLED = 'text-foreground h-8 gap-1.5 rounded-lg px-2.5';

export const BarDivider = () => <span className="bg-line mx-1 h-5 w-px shrink-0 max-sm:hidden" />;

export function AirToolbar() {
  const { t } = useTranslation();
  const air = useAir();
  const plane = usePlaneCommands();
  const [panel, setPanel] = useAtom(airPanelAtom);
  const [isSearching, setSearching] = useState(false);
  // Shared by the button and the app.newChat action, so both create the chat the same way. No
  // point is given, so the place is left to the plane.
  const createChat = () => void plane.createAt(undefined, 'chat');
  // Held back while an overlay is open, so that the shortcut does not create a chat behind a
  // dialog.
  useAction('app.newChat', createChat, { enabled: () => !hasOpenOverlay() });
  useAction('canvas.search', () => setSearching(true));
  const search = { label: t('shortcuts.action.canvas.search'), hotkey: useHotkeyLabel('canvas.search') ?? undefined };
  // The hotkey label may be null, which is turned into undefined for the button's optional prop.
  // The whole object is spread onto the button, so disabled follows canUndo on each render.
  const undo = { label: t('menu.undo'), hotkey: useHotkeyLabel('canvas.undo') ?? undefined, disabled: !air.canUndo };
  const redo = { label: t('menu.redo'), hotkey: useHotkeyLabel('canvas.redo') ?? undefined, disabled: !air.canRedo };
  // Both panel buttons write the same atom, so opening one panel replaces the other. The list
  // button closes its panel on a second click; the bin button only opens, and the sheet resets the
  // atom when it closes.
  return (
    <>
      <div role="toolbar" aria-label={t('air.canvas')} className={cn(BAR, 'bottom-3')}>
        <Hint label={t('menu.newChat')} hotkey={useHotkeyLabel('app.newChat') ?? undefined}>
          <Button variant="ghost" className={LABELLED} onClick={createChat}>
            <MessageSquarePlus className="text-accent" />
            <span className="max-sm:sr-only">{t('menu.newChat')}</span>
          </Button>
        </Hint>
        <Button variant="ghost" className={LABELLED} onClick={() => plane.createAt(undefined, 'block')}>
          <SquarePlus className="text-faint" />
          <span className="max-sm:sr-only">{t('air.block')}</span>
        </Button>
        <AirPalette />
        <BarDivider />
        <IconButton icon={<Search />} {...search} className={BAR_BUTTON} onClick={() => setSearching(true)} />
        <IconButton
          icon={<List />}
          label={t('air.nav.title')}
          isActive={panel === 'chats'}
          className={BAR_BUTTON}
          onClick={() => setPanel(panel === 'chats' ? null : 'chats')}
        />
        <IconButton icon={<Maximize />} label={t('air.showAll')} className={BAR_BUTTON} onClick={plane.showAll} />
        <BarDivider />
        <IconButton icon={<Undo2 />} {...undo} className={BAR_BUTTON} onClick={air.undo} />
        <IconButton icon={<Redo2 />} {...redo} className={cn(BAR_BUTTON, 'max-sm:hidden')} onClick={air.redo} />
        <IconButton
          icon={<Trash2 />}
          label={t('air.trash.title')}
          isActive={panel === 'bin'}
          className={BAR_BUTTON}
          onClick={() => setPanel('bin')}
        />
      </div>
      <AirSearch open={isSearching} onClose={() => setSearching(false)} />
    </>
  );
}
