/*
 * Previews the session list and a single session row in states that are hard to reach by hand.
 * Both previews start from `SEARCHED_SESSIONS`, and the controls then filter it or override fields
 * on copies of its first row. The search is simulated: titles really are filtered, but the match
 * counts and the searching and unavailable states come straight from the controls. The two entries
 * share their query and match count controls, and `hitOf` turns that count into the hit a row
 * expects.
 */
import type { Session } from '../../../../shared/types.ts';
import { SessionItem } from '../../../components/session-list/rows/SessionItem.tsx';
import { SessionSearchHeader } from '../../../components/session-list/SessionSearchHeader.tsx';
import { Button } from '../../../components/ui/button.tsx';
import { GroupHeader } from '../../../components/ui/entity/group-header.tsx';
import { entry } from '../../registry/entry.ts';
import { SEARCHED_SESSIONS } from '../../samples/session-rows.ts';
import { Column, ListFrame } from '../frames.tsx';

/**
 * Zero becomes undefined, so the row gets no hit instead of a hit with no matches. A count of 5
 * gives `{ matchCount: 5, snippet: '' }`.
 */
const hitOf = (matchCount: number) => (matchCount ? { matchCount, snippet: '' } : undefined);

interface SearchProps {
  searchQuery: string;
  showSearchInput: boolean;
  isSearching: boolean;
  isUnavailable: boolean;
  /**
   * Counts within the filtered rows, not the full sample, so the same index can point at another
   * session once the query changes. An index past the last match selects nothing.
   */
  selectedIndex: number;
  /**
   * Given only to the selected row; the others are passed 0 and so get no hit.
   */
  chatMatchCount: number;
  showNoResults: boolean;
  /**
   * When left out, the header counts the rows found. An explicit 0 is kept, because the fallback
   * uses `??` and not `||`.
   */
  resultCount?: number;
}

const NoResults = () => (
  <div className="m-auto flex flex-col items-center gap-1">
    <p className="text-muted">No conversations found</p>
    <p className="text-faint text-sm">Searched titles and message content</p>
    <Button variant="ghost" size="sm">
      Clear search
    </Button>
  </div>
);

function SessionListSearchPreview(props: SearchProps) {
  const { searchQuery, isSearching, isUnavailable, selectedIndex, showNoResults } = props;
  // The comparison ignores case, and an empty query matches every title, as every string includes
  // ''. A session without a name counts as '', so it shows for an empty query and drops out for
  // any other. `showNoResults` empties the list whatever the query is.
  const found = SEARCHED_SESSIONS.filter(
    ({ name = '' }) => !showNoResults && name.toLowerCase().includes(searchQuery.toLowerCase()),
  );
  // Hiding the search input removes only the header; the query still filters the rows. The
  // placeholder follows the `showNoResults` flag, not the number of rows found. The rows are
  // siblings of the group header, not its children.
  return (
    <ListFrame>
      {props.showSearchInput && (
        <SessionSearchHeader
          {...{ searchQuery, isSearching, isUnavailable }}
          readOnly
          resultCount={props.resultCount ?? found.length}
        />
      )}
      {showNoResults ? (
        <NoResults />
      ) : (
        <GroupHeader group={{ key: 'today', label: 'Today', items: found }} isCollapsed={false} />
      )}
      {found.map((session, index) => (
        <SessionItem
          key={session.id}
          session={session}
          query={searchQuery}
          isSelected={index === selectedIndex}
          hit={hitOf(index === selectedIndex ? props.chatMatchCount : 0)}
        />
      ))}
    </ListFrame>
  );
}

/**
 * `satisfies` checks each patch against `Session` yet keeps the exact keys, from which `ItemProps`
 * derives its allowed states. A new state added here also needs an option in the entry's `state`
 * control to be selectable.
 */
const STATES = {
  none: {},
  loading: { isProcessing: true },
  plan: { lastMessageRole: 'plan' },
  new: { hasUnread: true },
} satisfies Record<string, Partial<Session>>;

interface ItemProps extends Pick<SearchProps, 'searchQuery' | 'chatMatchCount'> {
  state: keyof typeof STATES;
  isSelected: boolean;
  flagged: boolean;
  hasPendingPrompt: boolean;
}

/**
 * `row` carries what is left, `isSelected` and `hasPendingPrompt`, straight to the component,
 * while the other controls shape the session or the hit.
 */
function SessionItemPreview({ state, flagged, searchQuery, chatMatchCount, ...row }: ItemProps) {
  // The order matters. The sample comes first, then its unread mark is cleared so that 'none'
  // starts plain, and the chosen state goes last so that 'new' can set `hasUnread` to true again.
  // The `!` relies on the sample list having at least one row.
  const session = { ...SEARCHED_SESSIONS[0]!, hasUnread: false, isFlagged: flagged, ...STATES[state] };
  return <SessionItem {...row} session={session} query={searchQuery} hit={hitOf(chatMatchCount)} />;
}

/**
 * Used by both entries below through shorthand properties, so a change here reaches the two of
 * them, and the name has to match the prop.
 */
const searchQuery = { value: '', placeholder: 'Search...' };
const chatMatchCount = { value: 0, min: 0, max: 50, step: 1 };

/**
 * `resultCount` starts undefined so that the header counts the rows itself until a number is set.
 * 'With Match Badge' sets 47 to show a total unrelated to the rows on screen. Each `notes` object
 * holds texts for controls and variants side by side, so a variant may not share its exact name
 * with a control; 'Flagged' and 'flagged' differ only by case and remain two keys.
 */
export const entries = [
  entry(SessionListSearchPreview, {
    id: 'session-list-search',
    name: 'SessionList Search States',
    category: 'Session List',
    description: 'Session list using real SessionItem components with search and badges',
    controls: {
      searchQuery,
      showSearchInput: true,
      isSearching: false,
      isUnavailable: false,
      selectedIndex: { value: 0, min: 0, max: 3, step: 1 },
      chatMatchCount,
      showNoResults: false,
      resultCount: { value: undefined, min: 0, max: 999, step: 1 },
    },
    variants: {
      'Default (No Search)': { showSearchInput: false },
      'Search Active': {},
      'Title Match Highlight': { searchQuery: 'auth', resultCount: 2 },
      'With Match Badge': { searchQuery: 'auth', chatMatchCount: 5, resultCount: 47 },
      'Searching (Loading)': { searchQuery: 'complex query', isSearching: true },
      'No Results': { searchQuery: 'xyznonexistent', showNoResults: true, resultCount: 0 },
    },
    notes: {
      searchQuery: 'Current search query text',
      showSearchInput: 'Show the search input bar',
      isSearching: 'Show loading spinner while searching',
      isUnavailable: 'The messages could not be searched',
      selectedIndex: 'Index of selected session (0-based)',
      chatMatchCount: 'Number of matches in chat (shows yellow badge)',
      showNoResults: 'Show empty/no results state',
      resultCount: 'Explicit result count to display',
      'Default (No Search)': 'Normal session list without search active',
      'Search Active': 'Search input visible, no query yet',
      'Title Match Highlight': 'Search query matching session titles',
      'With Match Badge': 'Selected session with yellow match count badge',
      'Searching (Loading)': 'Content search in progress',
      'No Results': 'Search returned no matches',
    },
  }),
  entry(SessionItemPreview, {
    id: 'session-item-search',
    name: 'SessionItem States',
    category: 'Session List',
    description: 'Individual real SessionItem showing visual states with search and badges',
    wrapper: Column,
    controls: {
      state: { options: { None: 'none', Loading: 'loading', Plan: 'plan', New: 'new' } },
      searchQuery,
      isSelected: false,
      chatMatchCount,
      flagged: false,
      hasPendingPrompt: false,
    },
    variants: {
      Default: {},
      Loading: { state: 'loading' },
      'Plan Pending': { state: 'plan' },
      'New / Unread': { state: 'new' },
      Flagged: { flagged: true },
      'Title Highlighted': { searchQuery: 'auth' },
      'Selected with Match Badge': { searchQuery: 'auth', isSelected: true, chatMatchCount: 5 },
    },
    notes: {
      state: 'Indicator state shown next to status icon',
      searchQuery: 'Search query for highlighting',
      isSelected: 'Whether this session is selected',
      chatMatchCount: 'Number of matches (shows yellow badge)',
      flagged: 'Whether the session is flagged',
      hasPendingPrompt: 'The agent waits for an answer',
      Default: 'Normal state without indicators',
      Loading: 'Session is processing (shows spinner)',
      'Plan Pending': 'Session has a pending plan (shows compass icon)',
      'New / Unread': 'Session has unread messages (shows accent dot)',
      Flagged: 'Session is flagged',
      'Title Highlighted': 'Search query highlights in title',
      'Selected with Match Badge': 'Selected session with yellow match count badge',
    },
  }),
];
