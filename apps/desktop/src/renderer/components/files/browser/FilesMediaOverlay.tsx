/*
 * Shows the file browser in a sheet, steered by atoms: one names the kind to show, or none while
 * the overlay is closed, and another may hold a callback that waits for a file. An opened file
 * goes to that callback, after which the sheet closes, or into a preview on top of the sheet if
 * there is no callback. The view mode and the previewed path live in Sheet, the rest in
 * useFileBrowser.
 */
import { IconButton } from '@velto/ui';
import { useAtomValue, useSetAtom } from 'jotai';
import { FolderOpen, Images, LayoutGrid, List, Table } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import {
  closeFilesMediaAtom,
  filesMediaOverlayAtom,
  filesMediaPickAtom,
  type FilesViewMode,
} from '../../../atoms/files-media.ts';
import { closeOnNavigation } from '../../../lib/navigate.ts';
import { AirSheet } from '../../ui/air-sheet.tsx';
import { FilePreviewSheet } from '../FilePreviewSheet.tsx';
import type { FilesKind } from '../views/list-controls.tsx';
import { FilesMediaBrowser } from './FilesMediaBrowser.tsx';
import { useFileBrowser, type FileBrowser } from './use-file-browser.ts';

const VIEW_OPTIONS = [
  { mode: 'table', labelKey: 'files.viewTable', Icon: Table },
  { mode: 'list', labelKey: 'files.viewList', Icon: List },
  { mode: 'grid', labelKey: 'files.viewGrid', Icon: LayoutGrid },
] as const;

/**
 * The paths for the preview, in the order of the groups and without collapsed ones: if a group
 * with a.md is collapsed and the next holds b.md and c.md, the result is b.md and c.md.
 */
const drawnPaths = ({ groups, collapsed }: FileBrowser): string[] =>
  groups.filter(({ key }) => !collapsed.has(key)).flatMap(({ files }) => files.map(({ path }) => path));

function Sheet({ kind }: { kind: FilesKind }) {
  const { t } = useTranslation();
  const pick = useAtomValue(filesMediaPickAtom);
  // The kind decides only the first value. Sheet has the kind as its key, so a change of kind
  // mounts it anew and this default applies again.
  const [viewMode, setViewMode] = useState<FilesViewMode>(kind === 'media' ? 'grid' : 'table');
  // The overlay's own: with the page's choice it would open that file, and change the page behind it.
  const [previewPath, setPreviewPath] = useState<string | null>(null);
  const browser = useFileBrowser(kind, viewMode === 'table');
  const close = useSetAtom(closeFilesMediaAtom);
  // The arrow function returns what closeOnNavigation returns, and React runs that as the effect's
  // cleanup.
  useEffect(() => closeOnNavigation(close), [close]);
  const open = (path: string) => {
    if (!pick) return setPreviewPath(path);
    pick(path);
    return close();
  };
  const viewSwitch = VIEW_OPTIONS.map(({ mode, labelKey, Icon }) => (
    <IconButton
      key={mode}
      icon={<Icon />}
      label={t(labelKey)}
      tooltip={false}
      isActive={mode === viewMode}
      onClick={() => setViewMode(mode)}
    />
  ));
  return (
    <AirSheet
      open
      title={t(kind === 'media' ? 'sidebar.media' : 'sidebar.files')}
      icon={kind === 'media' ? <Images /> : <FolderOpen />}
      headerActions={viewSwitch}
      className="max-w-[960px]"
      bodyClassName="flex flex-col"
      onClose={close}
    >
      <FilesMediaBrowser browser={browser} viewMode={viewMode} onOpen={open} />
      {previewPath && <FilePreviewSheet path={previewPath} paths={drawnPaths(browser)} onChange={setPreviewPath} />}
    </AirSheet>
  );
}

/** The workspace's files or media over the whole window: to look at, or for a composer to pick from. */
export function FilesMediaOverlay() {
  const kind = useAtomValue(filesMediaOverlayAtom);
  // With no kind the sheet is unmounted, so its view mode and preview are forgotten on closing.
  return kind && <Sheet key={kind} kind={kind} />;
}
