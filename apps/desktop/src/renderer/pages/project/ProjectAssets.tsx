/*
 * Lists the files of a project and lets the user add, open and delete them. Files picked in a
 * hidden input are uploaded one after another as base64, and a deletion is confirmed first.
 * Neither action edits the list on screen: it is fetched again when a new project record arrives.
 */
import { i18n } from '@velto/shared/i18n/instance';
import type { ProjectAsset } from '@velto/shared/projects/types';
import { escapeToLine, IconButton, Spinner } from '@velto/ui';
import { Trash2, Upload } from 'lucide-react';
import { useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Thumb } from '../../components/files/views/Thumb.tsx';
import { Info_Alert, Info_Section } from '../../components/info/index.ts';
import { Button } from '../../components/ui/button.tsx';
import { confirmDeletion } from '../../components/ui/confirm.ts';
import { failWith, showFailure } from '../../components/ui/show-failure.ts';
import { useAppShellContext } from '../../context/AppShellContext.tsx';
import { useAnswer } from '../../hooks/use-answer.ts';
import { desktopApi } from '../../lib/desktop-api.ts';
import { toBase64 } from '../../lib/to-base64.ts';
import { formatDate, formatSize, joinFacts } from '../../lib/workspace-files.ts';
import type { ProjectTabProps } from './ProjectSettings.tsx';

/** The content travels in one message, and a message that is too long ends the connection. */
const MAX_ASSET_SIZE = 50 * 1024 * 1024;

/**
 * Takes on one file and deals with its failure here, so the message can name the file concerned.
 * The text comes from the i18n instance, since a hook cannot be used outside a component.
 */
async function uploadAsset(workspaceId: string, slug: string, file: File): Promise<void> {
  try {
    // Checked before the file is read, so a large one is never turned into base64. The limit
    // applies to the raw size: exactly 52,428,800 bytes still pass, and grow by a third to about
    // 66.7 MiB of text. Throwing inside the try sends this case down the same path as a failed
    // upload.
    if (file.size > MAX_ASSET_SIZE)
      throw new Error(i18n.t('projectInfo.tooLarge', { size: formatSize(MAX_ASSET_SIZE) }));
    await desktopApi().uploadProjectAsset(workspaceId, slug, { filename: file.name, base64: await toBase64(file) });
  } catch (error) {
    failWith(i18n.t('catalog.addFailed', { name: file.name }))(error);
  }
}

/**
 * Opening and deleting are separate buttons side by side, as one button may not contain another.
 * onRemove is called straight away; the question to the user is up to the parent.
 */
function AssetRow({ asset, onRemove }: { asset: ProjectAsset; onRemove: () => void }) {
  const { t } = useTranslation();
  const { onOpenFile } = useAppShellContext();
  // The upload time serves as the file's modification time, both for the thumbnail and for the
  // date shown.
  const { filename: name, absolutePath: path, uploadedAt: mtime } = asset;
  return (
    <li className="hover:bg-fill-1 flex items-center pr-3">
      <button
        type="button"
        className="flex min-w-0 flex-1 items-center gap-3 px-4 py-2 text-left -outline-offset-2"
        onClick={() => onOpenFile(path)}
      >
        <Thumb file={{ name, path, mtime }} className="size-9 rounded-md" />
        <span className="min-w-0">
          <span className="block truncate font-medium">{escapeToLine(name)}</span>
          <span className="text-muted block truncate text-sm">
            {joinFacts(formatSize(asset.sizeBytes), asset.mimeType, formatDate(mtime))}
          </span>
        </span>
      </button>
      <IconButton icon={<Trash2 />} label={t('common.delete')} onClick={onRemove} />
    </li>
  );
}

export function ProjectAssets({ workspaceId, project }: ProjectTabProps) {
  const { t } = useTranslation();
  const { slug } = project.config;
  const list = () => desktopApi().listProjectAssets(workspaceId, slug);
  // Pushes hold no assets, but each brings a new record.
  const { value: assets, error, isLoading } = useAnswer(list, project);
  // Covers the whole batch and not a single file, so the add button stays disabled until the last
  // one is done.
  const [isUploading, setUploading] = useState(false);
  const picker = useRef<HTMLInputElement>(null);
  // Takes the input element, not its files, because it must be emptied afterwards. Waiting for
  // each file means that only one is encoded and sent at a time.
  const upload = async (input: HTMLInputElement) => {
    setUploading(true);
    for (const file of input.files ?? []) await uploadAsset(workspaceId, slug, file);
    // Clearing lets the same file be picked again, since the browser reports no change for an
    // equal value. It has to wait for the loop, because it also empties the input's file list.
    input.value = '';
    setUploading(false);
  };
  // The file name is what identifies an asset to the API. Declining the question ends this
  // quietly, while a failed deletion rejects and is shown by the row's handler.
  const remove = async ({ filename }: ProjectAsset) => {
    if (await confirmDeletion(filename)) await desktopApi().deleteProjectAsset(workspaceId, slug, filename);
  };
  const add = (
    <Button variant="ghost" size="sm" disabled={isUploading} onClick={() => picker.current?.click()}>
      {isUploading ? <Spinner /> : <Upload />}
      {t('catalog.add')}
    </Button>
  );
  // Loading and an empty list share one line of text. After a failed first fetch assets is
  // undefined, whose length is not 0, so the error stands alone and does not claim that there are
  // no files.
  return (
    <Info_Section title={t('sidebar.files')} description={t('projectInfo.assetsHint')} actions={add}>
      <input ref={picker} type="file" multiple hidden onChange={({ target }) => void upload(target)} />
      {error && <Info_Alert variant="error">{error}</Info_Alert>}
      {(isLoading || assets?.length === 0) && (
        <p className="text-muted p-6 text-center">{t(isLoading ? 'common.loading' : 'files.emptyTitle')}</p>
      )}
      <ul className="divide-line divide-y">
        {assets?.map((asset) => (
          <AssetRow key={asset.filename} asset={asset} onRemove={() => void remove(asset).catch(showFailure)} />
        ))}
      </ul>
    </Info_Section>
  );
}
