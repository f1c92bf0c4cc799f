/*
 * Draws a row of buttons and chooses them by room and by state. In compact mode the files, browser
 * window, new panel and help buttons are left out, while the canvas buttons, the browser badges
 * and the button for shared chats can stay. A press goes to the action registry, to a jotai atom,
 * to the desktop bridge or to the URL handler of the shell's context. The badges read the focused
 * session in a component of their own, so a change of focus needn't redraw the whole row.
 */
import { DropdownMenuShortcut, IconButton, PopupMenu, StyledDropdownMenuItem } from '@velto/ui';
import { atom, useAtomValue, useSetAtom } from 'jotai';
import { AppWindow, CircleHelp, CloudUpload, Files, Globe, Heart, Images, Keyboard, Plus } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { useActionRegistry } from '../../../actions/registry.tsx';
import { filesMediaOverlayAtom } from '../../../atoms/files-media.ts';
import { shareManagerOpenAtom } from '../../../atoms/overlays.ts';
import { focusedSessionIdAtom } from '../../../atoms/panel-stack.ts';
import { sessionMetaMapAtom } from '../../../atoms/sessions/sessions.ts';
import { useAppShellContext } from '../../../context/AppShellContext.tsx';
import { hasCanvas } from '../../../lib/air/air-focus.ts';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { CanvasButtons } from '../../air/chrome/activity/CanvasButtons.tsx';
import { BrowserTabStrip } from '../../browser/BrowserTabStrip.tsx';
import { hasBrowserPanes } from '../../browser/use-browser-instances.ts';
import { DiscordIcon } from '../../ui/display/glyphs.tsx';
import { showFailure } from '../../ui/show-failure.ts';

/** The addresses are settings of the build; a link without one is left out. */
const OUTWARD_LINKS = [
  { Icon: Globe, labelKey: 'topbar.website', url: import.meta.env.RENDERER_WEBSITE_URL as string },
  { Icon: Heart, labelKey: 'topbar.donate', url: import.meta.env.RENDERER_DONATE_URL as string },
  { Icon: DiscordIcon, labelKey: 'topbar.discord', url: import.meta.env.RENDERER_DISCORD_URL as string },
].filter(({ url }) => url);

/**
 * Walks the metadata of the sessions and stops at the first with a non-empty sharedUrl. As a
 * derived atom it yields a boolean, so a reader is redrawn when the answer flips, not at each
 * change of the map: going from one shared chat to two leaves it true.
 */
const hasSharedChatsAtom = atom((get) => [...get(sessionMetaMapAtom).values()].some(({ sharedUrl }) => sharedUrl));

/**
 * The shortcuts row takes its click and its shown keys from the same action id, so the two can't
 * drift apart. The links below it come from OUTWARD_LINKS; with no address set in the build, the
 * shortcuts row stands alone.
 */
function HelpMenu() {
  const { t } = useTranslation();
  const registry = useActionRegistry();
  const { onOpenUrl } = useAppShellContext();
  return (
    <PopupMenu
      trigger={<IconButton icon={<CircleHelp />} label={t('menu.help')} tooltip={false} />}
      align="end"
      minWidth="min-w-56"
    >
      <StyledDropdownMenuItem onClick={() => registry.execute('app.keyboardShortcuts')}>
        <Keyboard />
        {t('menu.keyboardShortcuts')}
        <DropdownMenuShortcut>{registry.getHotkeyDisplay('app.keyboardShortcuts')}</DropdownMenuShortcut>
      </StyledDropdownMenuItem>
      {OUTWARD_LINKS.map(({ Icon, labelKey, url }) => (
        <StyledDropdownMenuItem key={labelKey} onClick={() => onOpenUrl(url)}>
          <Icon />
          {t(labelKey)}
        </StyledDropdownMenuItem>
      ))}
    </PopupMenu>
  );
}

function FilesButtons() {
  const { t } = useTranslation();
  const open = useSetAtom(filesMediaOverlayAtom);
  return (
    <>
      <IconButton icon={<Files />} label={t('sidebar.files')} side="bottom" onClick={() => open('files')} />
      <IconButton icon={<Images />} label={t('sidebar.media')} side="bottom" onClick={() => open('media')} />
    </>
  );
}

function BrowserBadges({ limit }: { limit: number }) {
  return <BrowserTabStrip activeSessionId={useAtomValue(focusedSessionIdAtom)} maxVisibleBadges={limit} />;
}

function NewBrowserButton() {
  const { t } = useTranslation();
  // Nobody waits for the new window, so the promise is dropped with void. A rejection has to be
  // caught here, or it would go unhandled and the user would not hear of it.
  const open = () => void desktopApi().browserPane.create({ show: true }).catch(showFailure);
  return <IconButton icon={<AppWindow />} label={t('browser.newWindow')} side="bottom" onClick={open} />;
}

/** The right end of the top bar. */
export function TopBarActions({ isCompact, maxVisibleBadges }: { isCompact: boolean; maxVisibleBadges: number }) {
  const { t } = useTranslation();
  const registry = useActionRegistry();
  const hasSharedChats = useAtomValue(hasSharedChatsAtom);
  // Taken as a setter alone, so opening the share manager doesn't redraw this row.
  const setShareManagerOpen = useSetAtom(shareManagerOpenAtom);
  return (
    <>
      {hasCanvas() && <CanvasButtons />}
      <BrowserBadges limit={maxVisibleBadges} />
      {!isCompact && <FilesButtons />}
      {hasSharedChats && (
        <IconButton
          icon={<CloudUpload />}
          label={t('shareManager.title')}
          side="bottom"
          onClick={() => setShareManagerOpen(true)}
        />
      )}
      {!isCompact && (
        <>
          {hasBrowserPanes() && <NewBrowserButton />}
          <IconButton
            icon={<Plus />}
            label={t('topbar.addPanel')}
            hotkey={registry.getHotkeyDisplay('app.newChatInPanel') ?? undefined}
            side="bottom"
            onClick={() => registry.execute('app.newChatInPanel')}
          />
          <HelpMenu />
        </>
      )}
    </>
  );
}
