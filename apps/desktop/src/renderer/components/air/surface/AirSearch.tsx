/*
 * Searches the blocks and chats of the canvas by text and lets the reader step through the hits by
 * keyboard or pointer. The query is held by the outer component and turned into hits inside the
 * panel, which marks them on the plane and lists them as entries. Stepping with the arrows shows
 * the block on the plane at once, while choosing also closes the panel. Closing then settles where
 * the focus goes.
 */
import { searchCanvas } from '@velto/shared/air/spec';
import { cn, FLOATING_SURFACE, IconButton } from '@velto/ui';
import { takeFocus } from '@velto/ui/focus';
import { MessageSquare, Search, Sparkle, SquareDashed, X } from 'lucide-react';
import { useEffect, useId, useMemo, useState, type KeyboardEvent } from 'react';
import { useTranslation } from 'react-i18next';
import { selectText } from '../../../lib/focus/field-focus.ts';
import { goOnWriting, leaveMessage } from '../../../lib/focus/interrupted-message.ts';
import { useAir } from '../air-context.ts';
import { usePlaneCommands } from '../plane/plane-commands.ts';
import { NO_IDS, usePlaneState } from '../plane/plane-state.ts';
import { planeElement } from '../plane/plane-view.ts';
import { nodeHits, type NodeHit } from './search-entries.ts';

const FOUND_IN = {
  prompt: { Icon: Sparkle, labelKey: 'air.search.inPrompt' },
  answer: { Icon: MessageSquare, labelKey: 'air.search.inAnswer' },
  group: { Icon: SquareDashed, labelKey: 'air.search.inGroup' },
};

interface EntryProps {
  id: string;
  entry: NodeHit;
  isCurrent: boolean;
  onPoint: () => void;
  onChoose: () => void;
}

function Entry({ id, entry, isCurrent, onPoint, onChoose }: EntryProps) {
  const { t } = useTranslation();
  // A hit that does not say where it was found is shown as one in a prompt.
  const { Icon, labelKey } = FOUND_IN[entry.where ?? 'prompt'];
  // With 'nearest' the list scrolls only if the current entry is out of view, so it stays still
  // while the selection moves among visible ones.
  useEffect(() => {
    if (isCurrent) document.getElementById(id)?.scrollIntoView({ block: 'nearest' });
  }, [id, isCurrent]);
  return (
    <li
      id={id}
      role="option"
      aria-selected={isCurrent}
      className="aria-selected:bg-fill-2 flex h-8 items-center gap-2 rounded-md px-2"
      onPointerMove={onPoint}
      onClick={onChoose}
    >
      <Icon role="img" aria-label={t(labelKey)} className="text-faint size-3.5 shrink-0" />
      <span className="truncate">{entry.title || t('air.canvases.untitled')}</span>
    </li>
  );
}

/** The matches are marked on the plane for as long as this is mounted. */
function useEntries(query: string): NodeHit[] {
  const { canvas, outputs } = useAir();
  const { store, matches } = usePlaneState();
  const hits = useMemo(() => searchCanvas(canvas, outputs, query), [canvas, outputs, query]);
  // A string compares by value, so a new search result with the same blocks does not set the marks
  // again.
  const ids = hits.map(({ blockId }) => blockId).join('|');
  useEffect(() => {
    store.set(matches, new Set(ids.split('|')));
    // Runs on unmount as well as before new marks are set, so closing the panel clears the plane.
    return () => store.set(matches, NO_IDS);
  }, [store, matches, ids]);
  return useMemo(() => nodeHits(canvas, hits), [canvas, hits]);
}

function SearchPanel({
  query,
  onQuery,
  onClose,
}: {
  query: string;
  onQuery: (query: string) => void;
  onClose: (hasChosen?: boolean) => void;
}) {
  const { t } = useTranslation();
  const plane = usePlaneCommands();
  const listId = useId();
  const entries = useEntries(query);
  // Index of the current entry. Hovering changes it without moving the plane; goTo changes both.
  const [at, setAt] = useState(0);
  const goTo = (index: number) => {
    const entry = entries[index];
    // Covers an empty list too: there the arrow down asks for min(0 + 1, -1) = -1, which is no
    // entry, and the index stays at 0.
    if (!entry) return;
    setAt(index);
    plane.showBlock(entry.goTo);
  };
  const choose = (index: number) => {
    goTo(index);
    onClose(true);
  };
  const handleKey = (event: KeyboardEvent) => {
    // Comes before any return, so that what is typed here does not reach key handlers further up
    // the React tree.
    event.stopPropagation();
    // While an input method is composing, Enter and the arrows belong to it, and Enter must not
    // choose an entry.
    if (event.nativeEvent.isComposing) return;
    if (event.key === 'Escape') onClose();
    else if (event.key === 'ArrowDown') goTo(Math.min(at + 1, entries.length - 1));
    else if (event.key === 'ArrowUp') goTo(Math.max(at - 1, 0));
    else if (event.key === 'Enter') choose(at);
    else return;
    // Reached by handled keys only; the others have returned and type as usual. Without it the
    // arrows would also move the caret in the field.
    event.preventDefault();
  };
  // A query of spaces counts as blank, so neither a count nor the notice of no results is shown
  // for it.
  const isBlank = query.trim() === '';
  return (
    <div
      className={cn(
        FLOATING_SURFACE,
        'absolute inset-x-0 top-15 z-50 mx-auto w-110 max-w-[calc(100%-24px)] rounded-xl',
      )}
    >
      <div className="flex h-11 items-center gap-2 pr-2 pl-3">
        <Search className="text-faint size-4 shrink-0" />
        <input
          autoFocus
          ref={selectText}
          role="combobox"
          aria-label={t('air.search.placeholder')}
          aria-expanded={entries.length > 0}
          aria-controls={listId}
          aria-activedescendant={entries.length > 0 ? `${listId}-${at}` : undefined}
          placeholder={t('air.search.placeholder')}
          value={query}
          className="placeholder:text-faint min-w-0 flex-1 outline-none"
          onKeyDown={handleKey}
          onChange={({ target }) => {
            onQuery(target.value);
            // The old index may lie beyond the end of the new list, so the selection starts again
            // at the first entry.
            setAt(0);
          }}
        />
        {!isBlank && (
          <span className="text-faint tabular text-sm">{t('air.search.count', { count: entries.length })}</span>
        )}
        <IconButton icon={<X />} label={t('common.close')} tooltip={false} onClick={() => onClose()} />
      </div>
      {!isBlank && entries.length === 0 && (
        <p className="text-faint border-line border-t px-3 py-2.5">{t('air.search.nothing')}</p>
      )}
      <ul id={listId} role="listbox" className="border-line max-h-80 overflow-y-auto border-t p-1 empty:hidden">
        {entries.map((entry, index) => (
          <Entry
            key={entry.nodeId}
            id={`${listId}-${index}`}
            entry={entry}
            isCurrent={index === at}
            onPoint={() => setAt(index)}
            onChoose={() => choose(index)}
          />
        ))}
      </ul>
    </div>
  );
}

/** Finds a node by its text. The query outlives the panel. */
export function AirSearch({ open, onClose }: { open: boolean; onClose: () => void }) {
  // Kept here and not in the panel, which unmounts on closing; on reopening, the field has the
  // last query again.
  const [query, setQuery] = useState('');
  if (!open) return null;
  // Used by the backdrop, the close button, Escape and a choice; only the choice passes true.
  // leaveMessage has to run before goOnWriting, whose result decides whether the plane takes the
  // focus instead.
  const close = (hasChosen = false) => {
    onClose();
    if (hasChosen) leaveMessage();
    if (!goOnWriting()) takeFocus(planeElement());
  };
  return (
    <search>
      <div className="absolute inset-0 z-50" onClick={() => close()} />
      <SearchPanel query={query} onQuery={setQuery} onClose={close} />
    </search>
  );
}
