/*
 * Takes the latest entry for another chat from a shared queue and shows it as a button in the
 * focused panel. A click plays a short exit, dismisses the entry and then navigates. Meanwhile an
 * effect dismisses entries for the chat that is on display here, even when the chip itself is
 * hidden.
 */
import { useAtomValue, useSetAtom } from 'jotai';
import { CircleCheck, CircleX, MessageCircleQuestionMark } from 'lucide-react';
import { useContext, useEffect, type MouseEvent } from 'react';
import { useTranslation } from 'react-i18next';
import { showBackgroundFinishedChipAtom } from '../../../atoms/appearance.ts';
import { backgroundFinishedAtom, dismissBackgroundFinishedAtom } from '../../../atoms/sessions/background-tasks.ts';
import { NavigationContext } from '../../../context/NavigationContext.tsx';
import { usePanel } from '../../../context/PanelContext.tsx';
import { navigate, routes } from '../../../lib/navigate.ts';

/**
 * Mirrors the starting styles in the button's class, so the chip leaves the way it came.
 */
const GONE = { opacity: 0, scale: 0.9, translate: '0 -4px' };
/**
 * The click handler waits for this animation, so a longer time also delays the navigation.
 */
const LEAVING_MS = 120;

const OUTCOMES = {
  finished: { icon: <CircleCheck className="size-3.5" />, key: 'chat.backgroundSessionFinished' },
  failed: { icon: <CircleX className="text-destructive size-3.5" />, key: 'common.failed' },
  asks: { icon: <MessageCircleQuestionMark className="size-3.5" />, key: 'chat.waitingForYou' },
};

/** Tells of another chat whose turn has ended while no panel showed it, and leads there. */
export function BackgroundFinishedChip({ sessionId }: { sessionId: string }) {
  const { t } = useTranslation();
  const { isFocusedPanel } = usePanel();
  const navigation = useContext(NavigationContext);
  const isWanted = useAtomValue(showBackgroundFinishedChipAtom);
  const queue = useAtomValue(backgroundFinishedAtom);
  const dismiss = useSetAtom(dismissBackgroundFinishedAtom);
  // Depends on the queue as well, so an entry for this chat that arrives later is dismissed too.
  useEffect(() => dismiss(sessionId), [queue, sessionId, dismiss]);
  // Searches from the end: in chat b, a queue of a, c, b yields c.
  const entry = queue.findLast((finished) => finished.sessionId !== sessionId);
  if (!entry || !isWanted || !isFocusedPanel) return null;
  const { icon, key } = OUTCOMES[entry.outcome ?? 'finished'];
  const label = `${entry.title} — ${t(key)}`;
  // Taking currentTarget apart in the parameter reads it before the first await; React clears it
  // on the event once the handler has returned.
  const open = async ({ currentTarget }: MouseEvent) => {
    // The other chat replaces this one, and the chip with it.
    await currentTarget.animate(GONE, { duration: LEAVING_MS, fill: 'forwards' }).finished;
    // Comes before the navigation, which may unmount this component.
    dismiss(entry.sessionId);
    // Where no navigation context is provided, the route helper leads to the chat instead.
    if (navigation) navigation.navigateToSession(entry.sessionId);
    else navigate(routes.view.allSessions(entry.sessionId));
  };
  return (
    <button
      key={entry.sessionId}
      type="button"
      title={label}
      aria-label={label}
      className="bg-popover text-accent-ink ring-accent/40 hover:ring-accent absolute right-6 bottom-full z-10 mb-1 flex h-[26px] items-center gap-1.5 rounded-full px-2.5 text-sm font-medium shadow-sm ring-1 transition-[opacity,scale,translate] duration-200 starting:-translate-y-1 starting:scale-90 starting:opacity-0"
      onClick={(event) => void open(event)}
    >
      {icon}
      <span className="max-w-[150px] truncate">{entry.title}</span>
    </button>
  );
}
