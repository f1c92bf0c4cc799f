/*
 * Renders the application menu of the canvas: a pill whose popup leads to shell pages, overlays,
 * dialogs and settings. The page entries are looked up in the sidebar's sections, so their titles
 * and routes come from there, and a click navigates. The other entries only write a jotai atom,
 * and what opens depends on whoever reads it. Children go above all of these and switch the pill
 * to its compact form.
 */
import { PopupMenu, StyledDropdownMenuSeparator, VeltoMark } from '@velto/ui';
import { useStore } from 'jotai';
import { CloudUpload, Files, Gift, Images, Keyboard, Settings } from 'lucide-react';
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { airSettingsAtom } from '../../../../atoms/air.ts';
import { filesMediaOverlayAtom } from '../../../../atoms/files-media.ts';
import { shareManagerOpenAtom } from '../../../../atoms/overlays.ts';
import { shortcutsDialogOpenAtom } from '../../../../atoms/shell.ts';
import { navigate } from '../../../../lib/navigate.ts';
import { SIDEBAR_SECTIONS } from '../../../../lib/sidebar/sidebar-items.ts';
import { PLACE_ICONS } from '../../../app-shell/sidebar/place-icons.ts';
import { isThere } from '../../../app-shell/sidebar/use-sidebar-items.tsx';
import { MenuEntry } from '../../../ui/menu-entry.tsx';
import { PillButton } from './Pill.tsx';

/**
 * The order here is the order in the menu, whatever the sidebar has. A name must equal a sidebar
 * id without its prefix: 'chats' finds 'nav:chats'. One without a match gives no entry and no
 * error.
 */
const PAGES = ['chats', 'projects', 'tasks', 'flows', 'automations', 'colleagues', 'terminals'];
const PLACES = SIDEBAR_SECTIONS.flatMap(({ places }) => places);

/** The items that leave the canvas for a page of the shell. */
function PageItems() {
  const { t } = useTranslation();
  // A filter inside flatMap, not find, so that a name without a place adds nothing instead of an
  // undefined that isThere would receive.
  const places = PAGES.flatMap((name) => PLACES.filter(({ id }) => id === `nav:${name}`)).filter(isThere);
  return places.map(({ id, titleKey, route }) => (
    <MenuEntry key={id} icon={PLACE_ICONS[id]!} label={t(titleKey)} onClick={() => navigate(route)} />
  ));
}

/** The way to all the rest of the application. In a narrow window `children` brings what the bar has no room for. */
export function AirAppPill({ children }: { children?: ReactNode }) {
  const { t } = useTranslation();
  // The store is only written to, so the menu doesn't render again when one of these atoms
  // changes.
  const store = useStore();
  // With children the trigger shows just its mark, keeping its name in aria-label, and opens
  // downwards from the bar. Without them it has its text and opens upwards from the corner.
  return (
    <PopupMenu
      trigger={
        <PillButton aria-label={t('menu.title')} className="shrink-0" icon={<VeltoMark className="size-4" />}>
          {!children && t('air.app.menu')}
        </PillButton>
      }
      side={children ? 'bottom' : 'top'}
      sideOffset={10}
      minWidth="min-w-56"
    >
      {children}
      <PageItems />
      <StyledDropdownMenuSeparator />
      <MenuEntry icon={Files} label={t('sidebar.files')} onClick={() => store.set(filesMediaOverlayAtom, 'files')} />
      <MenuEntry icon={Images} label={t('sidebar.media')} onClick={() => store.set(filesMediaOverlayAtom, 'media')} />
      <MenuEntry
        icon={CloudUpload}
        label={t('shareManager.title')}
        onClick={() => store.set(shareManagerOpenAtom, true)}
      />
      <StyledDropdownMenuSeparator />
      <MenuEntry icon={Gift} label={t('sidebar.whatsNew')} onClick={() => store.set(airSettingsAtom, 'whatsNew')} />
      <MenuEntry
        icon={Keyboard}
        label={t('menu.keyboardShortcuts')}
        onClick={() => store.set(shortcutsDialogOpenAtom, true)}
      />
      <MenuEntry icon={Settings} label={t('sidebar.settings')} onClick={() => store.set(airSettingsAtom, 'app')} />
    </PopupMenu>
  );
}
