/*
 * Lists browser windows as badges with a menu each, and folds those beyond a limit into one
 * overflow menu. Live windows come from the shared atoms, which this strip keeps fed, unless fixed
 * ones are passed in as a preview. The strip sorts them, keeps the active id pointing at a window
 * in the list, and leaves the actions to WindowActions, which both kinds of menu share.
 */
import type { BrowserInstanceInfo } from '@velto/shared/protocol/host';
import { cn, PopupMenu, PopupSubmenu, StyledDropdownMenuItem, StyledDropdownMenuSeparator } from '@velto/ui';
import { useAtom, useSetAtom } from 'jotai';
import { ChevronDown, CircleX, Monitor, PanelRightOpen } from 'lucide-react';
import { type ComponentProps, useEffect } from 'react';
import { useTranslation } from 'react-i18next';
import { activeBrowserInstanceIdAtom, removeBrowserInstanceAtom } from '../../atoms/browser-instances.ts';
import { desktopApi } from '../../lib/desktop-api.ts';
import { labelOf, themeStyle } from './site-look.ts';
import { SiteIcon } from './SiteIcon.tsx';
import { useOpenChat } from './use-open-chat.ts';
import { useBrowserInstanceFeed, useBrowserInstances, warnOfFailure } from './use-browser-instances.ts';

interface BrowserTabStripProps {
  /** The windows of this chat come first. */
  activeSessionId?: string | null;
  /** Fixed windows, for previews. */
  instancesOverride?: BrowserInstanceInfo[];
  /**
   * Values below one are raised to one, so a window always has its own badge before the overflow
   * begins.
   */
  maxVisibleBadges?: number;
}

const BADGE =
  'bg-background border-line flex h-[26px] items-center gap-1.5 rounded-md border px-2 text-[11px] transition duration-200 hover:brightness-95';

/**
 * Spreads the props it is given onto the button, because PopupMenu uses it as its trigger. Those
 * props come first, so the type, label, style and class set here win.
 */
function BrowserTabBadge({ instance, ...props }: ComponentProps<'button'> & { instance: BrowserInstanceInfo }) {
  const { t } = useTranslation();
  const label = labelOf(instance);
  return (
    <button
      {...props}
      type="button"
      aria-label={t('browser.actions', { name: label })}
      style={themeStyle(instance.themeColor)}
      className={cn(BADGE, 'group max-w-40 min-w-0', instance.agentControlActive && 'border-accent')}
    >
      <SiteIcon instance={instance} />
      <span className="truncate">{label}</span>
      <ChevronDown className="size-2.5 shrink-0 opacity-55 group-hover:opacity-90" />
    </button>
  );
}

/**
 * In a preview the window cannot be shown or terminated, but its chat can still be opened.
 */
function WindowActions({ instance, isPreview }: { instance: BrowserInstanceInfo; isPreview: boolean }) {
  const { t } = useTranslation();
  const setActiveId = useSetAtom(activeBrowserInstanceIdAtom);
  const remove = useSetAtom(removeBrowserInstanceAtom);
  const openChat = useOpenChat();
  const { id, agentControlActive } = instance;
  // The session bound now goes before the one that owns the window. With neither, the chat item is
  // disabled, which is what makes the non-null assertion in its click handler hold.
  const sessionId = instance.boundSessionId ?? instance.ownerSessionId;
  // Marks the window as active before focus is asked for, so the selection does not wait for the
  // main process.
  const show = () => {
    setActiveId(id);
    desktopApi().browserPane.focus(id).catch(warnOfFailure);
  };
  // Takes the window out of the list at once instead of waiting for the main process to tell of
  // its end. A failed destroy is logged.
  const terminate = () => {
    remove(id);
    desktopApi().browserPane.destroy(id).catch(warnOfFailure);
  };
  return (
    <>
      <StyledDropdownMenuItem disabled={isPreview} onClick={show}>
        <Monitor />
        {t('browser.showWindow')}
      </StyledDropdownMenuItem>
      <StyledDropdownMenuItem disabled={!sessionId} onClick={() => openChat(sessionId!).catch(warnOfFailure)}>
        <PanelRightOpen />
        {agentControlActive ? t('browser.openChatUsing') : t('browser.openChatUsed')}
      </StyledDropdownMenuItem>
      <StyledDropdownMenuSeparator />
      <StyledDropdownMenuItem variant="destructive" disabled={isPreview} onClick={terminate}>
        <CircleX />
        {t('browser.terminate')}
      </StyledDropdownMenuItem>
    </>
  );
}

/**
 * The trigger counts the hidden windows, so two of them read as +2, and each becomes a submenu
 * with the same actions as a badge.
 */
function Overflow({ instances, isPreview }: { instances: BrowserInstanceInfo[]; isPreview: boolean }) {
  return (
    <PopupMenu
      trigger={<button type="button" className={cn(BADGE, 'justify-center')}>{`+${instances.length}`}</button>}
      align="end"
    >
      {instances.map((instance) => (
        <PopupSubmenu
          icon={<SiteIcon instance={instance} />}
          label={<span className="max-w-56 truncate">{labelOf(instance)}</span>}
          key={instance.id}
        >
          <WindowActions instance={instance} isPreview={isPreview} />
        </PopupSubmenu>
      ))}
    </PopupMenu>
  );
}

/** One badge for each browser window of the workspace. */
export function BrowserTabStrip({ activeSessionId, instancesOverride, maxVisibleBadges = 3 }: BrowserTabStripProps) {
  // Judged by presence, not by length: an empty array is still a preview and does not fall back to
  // the live windows.
  const isPreview = instancesOverride !== undefined;
  // Hooks may not be called conditionally, so the feed is switched off by its argument in a
  // preview.
  useBrowserInstanceFeed(!isPreview);
  const live = useBrowserInstances();
  const rank = ({ boundSessionId }: BrowserInstanceInfo) =>
    activeSessionId && boundSessionId === activeSessionId ? 0 : 1;
  // Sorts by rank, then by id, which keeps badges from jumping when the source order changes. With
  // windows c, a and b, where b is bound to the active chat, the order is b, a, c. toSorted leaves
  // the shared array untouched.
  const ordered = (instancesOverride ?? live).toSorted((a, b) => rank(a) - rank(b) || a.id.localeCompare(b.id));
  const [activeId, setActiveId] = useAtom(activeBrowserInstanceIdAtom);
  // Keeps the active id while its window is listed, else takes the first in order, or null when
  // there is none.
  const validId = (ordered.find(({ id }) => id === activeId) ?? ordered[0])?.id ?? null;
  // Has to stand above the early return, both for the order of hooks and so that the id is cleared
  // when the last window goes.
  useEffect(() => setActiveId(validId), [validId, setActiveId]);
  if (ordered.length === 0) return null;
  // With five windows and a limit of three, three badges are drawn and the overflow reads +2; with
  // a limit of zero, one badge and +4.
  const count = Math.max(1, maxVisibleBadges);
  return (
    <div className="mr-1 flex min-w-0 items-center gap-1.5">
      {ordered.slice(0, count).map((instance) => (
        <PopupMenu key={instance.id} trigger={<BrowserTabBadge instance={instance} />} align="end">
          <WindowActions instance={instance} isPreview={isPreview} />
        </PopupMenu>
      ))}
      {ordered.length > count && <Overflow instances={ordered.slice(count)} isPreview={isPreview} />}
    </div>
  );
}
