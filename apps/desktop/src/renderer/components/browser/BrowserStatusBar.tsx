/*
 * Shows which site the agent of a session is working on, as a button that brings that browser
 * window to the front. It picks the window from the shared instance list and passes it through
 * useLeavingOne, so that the button can fade out after the window no longer qualifies.
 */
import { useTranslation } from 'react-i18next';
import { useLeavingOne } from '../../lib/use-leaving.ts';
import { desktopApi } from '../../lib/desktop-api.ts';
import { getHostname, themeStyle } from './site-look.ts';
import { SiteIcon } from './SiteIcon.tsx';
import { useBrowserInstances, warnOfFailure } from './use-browser-instances.ts';

/**
 * Equals the default length of Tailwind's transition class used on the button; a shorter time
 * would cut the fade off.
 */
const FADE_MS = 150;

/** Covers the composer's toolbar while the session's agent drives a window that the user can see; Stop stays free. */
export function BrowserStatusBar({ sessionId, isCovered }: { sessionId: string; isCovered?: boolean }) {
  const { t } = useTranslation();
  // When several windows of the session qualify, the one that stands last in the list is shown.
  const driven = useBrowserInstances().findLast(
    (one) => one.boundSessionId === sessionId && one.agentControlActive && one.isVisible,
  );
  // Covering the bar counts as having no driven window, so it leaves with the same fade.
  const shown = useLeavingOne(!isCovered && driven, FADE_MS);
  if (!shown) return null;
  // During the fade the item is still drawn but inert, which blocks clicks and also triggers the
  // class that sets its opacity to zero.
  const { item: instance, isLeaving } = shown;
  return (
    <button
      type="button"
      inert={isLeaving}
      onClick={() => void desktopApi().browserPane.focus(instance.id).catch(warnOfFailure)}
      style={themeStyle(instance.themeColor)}
      className="absolute top-1 right-18.5 bottom-2.5 left-2.5 flex items-center justify-center gap-2 overflow-hidden rounded-md bg-[color-mix(in_oklab,var(--accent)_15%,var(--background))] font-medium transition inert:opacity-0 starting:opacity-0"
    >
      <span className="via-accent absolute inset-x-0 top-0 h-0.5 animate-pulse bg-linear-to-r from-transparent to-transparent" />
      <SiteIcon instance={instance} />
      <span className="max-w-50 truncate">{t('chat.usingConnection', { name: getHostname(instance.url) })}</span>
    </button>
  );
}
