/*
 * Shows the bin as a sheet with two lists, one for blocks and one for canvases. A hook brings both
 * into one item shape with its restore and purge already bound, so the rows need not know which
 * kind they show. Blocks come from the open canvas and change through its operations. Canvases
 * come from the canvas list and change through the desktop API, after which the list is fetched
 * again. The sheet is open while the shared panel atom holds 'bin'.
 */
import { blockTitle, isLive } from '@velto/shared/air/spec';
import { IconButton } from '@velto/ui';
import { useAtom } from 'jotai';
import { Trash2 } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { airPanelAtom } from '../../../atoms/air.ts';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { AirSheet } from '../../ui/air-sheet.tsx';
import { Button } from '../../ui/button.tsx';
import { confirm } from '../../ui/confirm.ts';
import { Empty, EmptyDescription } from '../../ui/display/empty.tsx';
import { showFailure } from '../../ui/show-failure.ts';
import { useAir, useCanvasList } from '../air-context.ts';
import { whenBinned } from './when-binned.ts';

type TrashView = 'blocks' | 'canvases';

/**
 * The shape that lets one row serve blocks and canvases alike. Both callbacks act at once; the
 * question before a purge is asked by the row.
 */
interface BinnedItem {
  id: string;
  title: string | undefined;
  deletedAt?: number;
  restore: () => void;
  purge: () => void;
}

/**
 * Sets the order of the tabs. "as const" keeps the names as literals, so they can index the items
 * and be set as the view.
 */
const VIEWS = [
  ['blocks', 'air.trash.blocks'],
  ['canvases', 'air.trash.canvases'],
] as const;

function useBinnedItems(): Record<TrashView, BinnedItem[]> {
  const { canvas, workspaceId, restoreBlock, purgeBlock } = useAir();
  const { binned, refresh } = useCanvasList();
  // Binned canvases have to be fetched when the bin mounts; binned blocks are already part of the
  // open canvas.
  useEffect(() => void refresh(), [refresh]);
  // The API does not touch the list held here, so a successful change is followed by a refresh. If
  // the change fails, the failure is shown and the list stays as it is.
  const listAfter = (change: Promise<void>) => void change.then(refresh, showFailure);
  return {
    blocks: canvas.blocks
      .filter((block) => !isLive(block))
      .map((block) => ({
        ...block,
        title: blockTitle(block),
        restore: () => restoreBlock(block.id),
        purge: () => purgeBlock(block.id),
      })),
    canvases: binned.map(({ id, name, deletedAt }) => ({
      id,
      deletedAt,
      title: name,
      restore: () => listAfter(desktopApi().setAirCanvasBinned(workspaceId, id, false)),
      purge: () => listAfter(desktopApi().destroyAirCanvas(workspaceId, id)),
    })),
  };
}

function BinnedRow({ item }: { item: BinnedItem }) {
  const { t } = useTranslation();
  // A title that is missing or only spaces gets the untitled label, for blocks and canvases alike.
  const title = item.title?.trim() || t('air.canvases.untitled');
  // An item without a time counts as binned at 0, the same fallback as in the sorting below.
  const { key, count } = whenBinned(item.deletedAt ?? 0);
  // Purging waits for the confirmation, and a refusal leaves the item alone. Restoring has no such
  // step, since the item can be binned again.
  const purge = async () => {
    const question = { title: t('air.trash.purgeQuestion'), description: title, confirmLabel: t('air.trash.purge') };
    if (await confirm({ ...question, destructive: true })) item.purge();
  };
  return (
    <li className="hover:bg-fill-1 flex items-center gap-2 rounded-lg py-1.5 pr-1.5 pl-3">
      <div className="min-w-0 flex-1">
        <p className="truncate font-medium">{title}</p>
        <p className="text-faint text-sm">{t(key, { count })}</p>
      </div>
      <Button size="sm" variant="outline" onClick={item.restore}>
        {t('air.trash.restore')}
      </Button>
      <IconButton
        icon={<Trash2 />}
        label={t('air.trash.purge')}
        className="hover:text-destructive"
        onClick={() => void purge()}
      />
    </li>
  );
}

function TrashBody() {
  const { t } = useTranslation();
  const items = useBinnedItems();
  // Starts on the canvases only when there are no binned blocks but some binned canvases: 0 and 3
  // opens canvases, 0 and 0 opens blocks. This is read on mount only, so emptying a list later
  // does not switch the tab under the user.
  const [view, setView] = useState<TrashView>(
    items.blocks.length === 0 && items.canvases.length > 0 ? 'canvases' : 'blocks',
  );
  // Latest first: times 5, 9 and none come out as 9, 5, none.
  const shown = items[view].toSorted((a, b) => (b.deletedAt ?? 0) - (a.deletedAt ?? 0));
  return (
    <>
      <nav className="border-line flex gap-0.5 p-2 max-sm:border-b sm:w-44 sm:flex-col sm:border-r">
        {VIEWS.map(([name, labelKey]) => (
          <Button
            key={name}
            size="sm"
            variant={name === view ? 'secondary' : 'ghost'}
            aria-current={name === view}
            className="justify-between"
            onClick={() => setView(name)}
          >
            {t(labelKey)}
            <span className="text-faint tabular font-normal">{items[name].length}</span>
          </Button>
        ))}
      </nav>
      <ul className="min-w-0 flex-1 overflow-y-auto p-2 empty:hidden">
        {shown.map((item) => (
          <BinnedRow key={item.id} item={item} />
        ))}
      </ul>
      {shown.length === 0 && (
        <Empty>
          <EmptyDescription>{t('air.trash.empty')}</EmptyDescription>
        </Empty>
      )}
    </>
  );
}

/** The binned blocks of the open canvas, and the binned canvases of the workspace. */
export function AirTrash() {
  const { t } = useTranslation();
  const [panel, setPanel] = useAtom(airPanelAtom);
  return (
    <AirSheet
      open={panel === 'bin'}
      title={t('air.trash.title')}
      icon={<Trash2 />}
      className="max-h-130 max-w-170"
      bodyClassName="flex max-sm:flex-col"
      onClose={() => setPanel(null)}
    >
      <TrashBody />
    </AirSheet>
  );
}
