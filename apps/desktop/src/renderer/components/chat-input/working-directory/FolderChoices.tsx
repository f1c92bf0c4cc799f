/*
 * Lists the folders to choose from, for both the popover and the drawer: the current one with a
 * check mark, the recent ones, a way to pick another, and a reset. Data and actions come from
 * `state`; only the filter text is kept here. Choosing a row closes the list and then acts, while
 * removing a recent folder leaves it open. The buttons marked `data-row` are what the keyboard
 * handler walks over.
 */
import { toSearched } from '@velto/shared/utils/searched-text';
import { cn, IconButton, MENU_SEPARATOR, menuItemClass } from '@velto/ui';
import { takeFocus } from '@velto/ui/focus';
import { Check, Folder, FolderOpen, RotateCcw, X } from 'lucide-react';
import { useState, type KeyboardEvent } from 'react';
import { useTranslation } from 'react-i18next';
import { getPathBasename } from '../../../lib/platform.ts';
import { DRAWER_ROW, FilterField } from '../toolbar/PickerDrawer.tsx';
import type { WorkingDirectoryState } from './use-working-directory.ts';
import { formatPathForDisplay, shortenPath } from './working-directory.ts';

/**
 * Five recent folders show no filter, six do. The current folder is not counted. Once something is
 * typed the field stays, even if removals bring the number back to five.
 */
export const WORKING_DIR_FILTER_THRESHOLD = 5;

interface FolderChoicesProps {
  state: WorkingDirectoryState;
  workingDirectory?: string;
  inDrawer?: boolean;
  onClose: () => void;
}

/** Arrows walk over the filter and the rows; Enter in the filter takes the first row. */
function walkRows(event: KeyboardEvent<HTMLElement>): void {
  // Read from the DOM at each key, because filtering and removing change the rows. The order is
  // that of the document, so the filter comes first if it is shown. The current folder and the
  // remove buttons have no `data-row` and are skipped.
  const stops = [...event.currentTarget.querySelectorAll<HTMLElement>('input, [data-row]')];
  const index = stops.indexOf(event.target as HTMLElement);
  // Enter clicks `stops[1]`, as the filter itself is `stops[0]`: the first match, or the button
  // for choosing a folder if nothing matches. While an input method is composing, Enter belongs to
  // it.
  const isInFilter = event.target instanceof HTMLInputElement;
  // Both directions wrap. With four stops, down from index 3 gives 4 % 4 = 0, and up from 0 gives
  // `at(-1)`, the last. On a remove button the index is -1, so down leads to the first stop and up
  // to the last.
  if (event.key === 'ArrowDown') takeFocus(stops[(index + 1) % stops.length]);
  else if (event.key === 'ArrowUp') takeFocus(stops.at(Math.max(index, 0) - 1));
  else if (event.key === 'Enter' && isInFilter && !event.nativeEvent.isComposing) stops[1]?.click();
  else return;
  // Reached only by the keys handled above. Enter on a row returns earlier and so keeps the
  // button's own click.
  event.preventDefault();
}

export function FolderChoices({ state, workingDirectory = '', inDrawer, onClose }: FolderChoicesProps) {
  const { t } = useTranslation();
  const [filter, setFilter] = useState('');
  const { hasFolder, sortedRecent, homeDir, gitBranch } = state;
  const shown = sortedRecent.filter((path) => toSearched(path).includes(toSearched(filter.trim())));
  const row = inDrawer
    ? DRAWER_ROW
    : cn(menuItemClass(), 'hover:bg-fill-2 focus-visible:bg-fill-2 w-full min-w-0 text-left');
  const choice = (choose: () => void) => ({
    'data-row': true,
    className: row,
    // The list is closed before the choice runs, so that a directory picker does not open while
    // the list is still up.
    onClick() {
      onClose();
      choose();
    },
  });
  // A root such as `/` has no base name, so its whole path is the name. The branch is known for
  // the current folder only, hence the comparison before it is added in the drawer.
  const describe = (path: string) => (
    <>
      <Folder />
      <span className="max-w-[70%] shrink-0 truncate">{getPathBasename(path) || path}</span>
      <span className="text-faint flex-1 truncate text-sm">
        {(inDrawer ? shortenPath : formatPathForDisplay)(path, homeDir)}
        {inDrawer && path === workingDirectory && gitBranch && ` · ${t('chat.onBranch', { branch: gitBranch })}`}
      </span>
    </>
  );
  return (
    <div onKeyDown={walkRows}>
      {(filter || sortedRecent.length > WORKING_DIR_FILTER_THRESHOLD) && (
        <FilterField value={filter} onChange={setFilter} placeholder={t('chat.filterFolders')} />
      )}
      <div className={cn(!inDrawer && 'max-h-50 overflow-y-auto')}>
        {hasFolder && (
          <div className={cn(row, 'pointer-events-none font-medium')}>
            {describe(workingDirectory)}
            <Check className="size-3.5 shrink-0" />
          </div>
        )}
        {shown.map((path) => (
          <div key={path} className="flex items-center">
            <button type="button" {...choice(() => state.selectRecent(path))}>
              {describe(path)}
            </button>
            <IconButton
              icon={<X />}
              label={t('chat.removeRecentFolder', { name: path })}
              tooltip={false}
              className="[&>svg]:size-3"
              onClick={() => state.removeRecent(path)}
            />
          </div>
        ))}
        {filter && shown.length === 0 && <p className="text-faint px-2 py-1.5">{t('chat.noFoldersFound')}</p>}
      </div>
      {(hasFolder || sortedRecent.length > 0) && <div className={MENU_SEPARATOR} />}
      <button type="button" {...choice(() => void state.picker.pickDirectory())}>
        <FolderOpen />
        {t('chat.chooseFolder')}
      </button>
      {state.showReset && (
        <button type="button" {...choice(state.reset)}>
          <RotateCcw />
          {t('common.reset')}
        </button>
      )}
    </div>
  );
}
