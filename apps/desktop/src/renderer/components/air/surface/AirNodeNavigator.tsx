/*
 * Lists the chats of the canvas in a floating panel, with a search, and zooms to the one that is
 * clicked. Whether the list shows is decided by the shared panel atom, which names one panel at a
 * time, and is also kept in storage for the next mount. Hovering a row measures it and draws a
 * preview of the chat's last answer beside it, outside the panel.
 */
import { cn, FLOATING_SURFACE, Markdown, Spinner } from '@velto/ui';
import { useAtom } from 'jotai';
import { Star } from 'lucide-react';
import { useEffect, useState } from 'react';
import { createPortal } from 'react-dom';
import { useTranslation } from 'react-i18next';
import { airPanelAtom } from '../../../atoms/air.ts';
import { useAppShellContext } from '../../../context/AppShellContext.tsx';
import { formatShortAge } from '../../../lib/dates.ts';
import * as storage from '../../../lib/storage.ts';
import { useAir, useAirActions } from '../air-context.ts';
import { fmtCost } from '../node/usage/format.ts';
import { AirFinderPanel } from './AirFinderPanel.tsx';
import { chatRows, type ChatRow } from './chat-rows.ts';

/**
 * Pixels, except for length, which is the number of characters of the answer that are rendered.
 */
const PREVIEW = { width: 320, height: 260, gap: 12, margin: 8, length: 700 };

function NavChatPreview({ row: { group, title, running, lastAnswer }, anchor }: { row: ChatRow; anchor: DOMRect }) {
  const { t } = useTranslation();
  const { width, height, gap, margin, length } = PREVIEW;
  // To the right if there is room, else to the left. In a window 1200 wide a row ending at 800
  // needs 800 + 12 + 320 = 1132 and fits; one from 400 to 1000 does not, and its preview starts at
  // 400 - 320 - 12 = 68.
  const fitsRight = anchor.right + gap + width <= window.innerWidth;
  const left = fitsRight ? anchor.right + gap : anchor.left - width - gap;
  // The preview would cover the rows that it tells of.
  if (left < margin) return null;
  // Slightly above the row's top, but moved up near the bottom edge: in a window 800 high it
  // starts at 540 at the lowest. The margin is applied last, so it wins in a very low window.
  const top = Math.max(margin, Math.min(anchor.top - 6, window.innerHeight - height));
  const answer = lastAnswer.trim().slice(0, length);
  // Drawn into the body because the panel clips what overflows it. It is inert and ignores the
  // pointer, so it cannot take the hover from the row.
  return createPortal(
    <div inert className={cn(FLOATING_SURFACE, 'pointer-events-none fixed z-[700] p-3')} style={{ left, top, width }}>
      <div className="mb-2 flex items-center gap-2 font-semibold">
        {group.icon && (
          <span
            className="text-accent grid size-6 shrink-0 place-items-center rounded-full bg-current/20"
            style={{ color: group.color }}
          >
            {group.icon}
          </span>
        )}
        <span className="flex-1 truncate">{title}</span>
        {running && <Spinner />}
      </div>
      {answer ? (
        <div className="max-h-46 overflow-clip mask-b-from-[150px] mask-b-to-[184px]">
          <Markdown mode="minimal" className="text-base!">
            {answer}
          </Markdown>
        </div>
      ) : (
        <p className="text-faint">{running ? `${t('air.dock.working')}…` : t('air.selection.noAnswers')}</p>
      )}
    </div>,
    document.body,
  );
}

function Row({ row, onOpen }: { row: ChatRow; onOpen: (groupId: string) => void }) {
  // The row's box as it was when the pointer came in; without one there is no preview. It is not
  // measured again while the pointer stays.
  const [anchor, setAnchor] = useState<DOMRect>();
  const { group, title, starred, running, lastRan, costUsd } = row;
  return (
    <>
      <button
        type="button"
        className="hover:bg-fill-2 flex h-8 w-full shrink-0 items-center gap-2 rounded-md px-2 text-left"
        onClick={() => onOpen(group.id)}
        onPointerEnter={({ currentTarget }) => setAnchor(currentTarget.getBoundingClientRect())}
        onPointerLeave={() => setAnchor(undefined)}
      >
        <span className="bg-accent size-2 shrink-0 rounded-full" style={{ backgroundColor: group.color }} />
        {group.icon}
        {starred && <Star className="text-info size-3 shrink-0 fill-current" />}
        <span className="flex-1 truncate">{title}</span>
        {running && <Spinner className="text-accent" />}
        <span className="text-faint tabular flex shrink-0 gap-2 text-sm">
          {lastRan > 0 && <span>{formatShortAge(lastRan)}</span>}
          {costUsd !== undefined && <span>{fmtCost(costUsd)}</span>}
        </span>
      </button>
      {anchor && <NavChatPreview row={row} anchor={anchor} />}
    </>
  );
}

function ChatFinder({ onClose }: { onClose: () => void }) {
  const { t } = useTranslation();
  const { canvas, outputs } = useAir();
  const { zoomToGroup } = useAirActions();
  const { isCompactMode } = useAppShellContext();
  const [query, setQuery] = useState('');
  // Already narrowed by the query, so the count in the header is that of the rows found.
  const rows = chatRows(canvas, outputs, query, t('air.canvases.untitled'));
  const open = (groupId: string) => {
    // In a narrow window the list covers the chat.
    if (isCompactMode) onClose();
    zoomToGroup(groupId);
  };
  return (
    <AirFinderPanel
      storageKey="chats"
      title={t('air.nav.title')}
      count={rows.length}
      searchPlaceholder={t('air.nav.search')}
      emptyLabel={t('air.stack.empty')}
      query={query}
      onQueryChange={setQuery}
      onClose={onClose}
    >
      {rows.map((row) => (
        <Row key={row.group.id} row={row} onOpen={open} />
      ))}
    </AirFinderPanel>
  );
}

/** The canvas's chats as a list. It is open again where it was left open. */
export function AirNodeNavigator() {
  const [panel, setPanel] = useAtom(airPanelAtom);
  const isOpen = panel === 'chats';
  // Has to stay before the effect that stores the state: on mount that one writes false, and this
  // one must have read the old value by then. A panel that is already open is not replaced.
  useEffect(() => {
    if (storage.get(storage.KEYS.airNavOpen, false)) setPanel((other) => other ?? 'chats');
  }, [setPanel]);
  // Opening another panel also stores false, since the atom then no longer says 'chats'.
  useEffect(() => storage.set(storage.KEYS.airNavOpen, isOpen), [isOpen]);
  return isOpen && <ChatFinder onClose={() => setPanel(null)} />;
}
