import { useCallback, useEffect, useState, type FormEvent } from 'react';
import { useTranslation } from 'react-i18next';
import { useTransportConnectionState } from '../../hooks/desktop/use-transport-connection-state.ts';
import { desktopApi } from '../../lib/desktop-api.ts';
import { Button } from '../ui/button.tsx';
import { Dialog, DialogContent, DialogFooter, DialogHeader } from '../ui/dialog.tsx';
import { Input } from '../ui/input.tsx';
import { Breadcrumbs, FolderList } from './FolderList.tsx';
import { isWrongPlatformPath, listStartFolder, useServerListing, type Listing } from './use-server-listing.ts';

interface PickerProps {
  onSelect: (path: string) => void;
  onCancel: () => void;
  initialPath?: string;
}

function Footer({ onChoose, onCancel }: { onChoose?: () => void; onCancel: () => void }) {
  const { t } = useTranslation();
  return (
    <DialogFooter>
      <Button type="button" variant="outline" onClick={onCancel}>
        {t('common.cancel')}
      </Button>
      <Button type="button" disabled={!onChoose} onClick={onChoose}>
        {t('serverFolders.select')}
      </Button>
    </DialogFooter>
  );
}

function BrowsePicker({ initialPath, onSelect, onCancel }: PickerProps) {
  const { t } = useTranslation();
  const [text, setText] = useState('');
  const [selectedPath, setSelectedPath] = useState<string>();
  const showPath = useCallback(({ currentPath }: Listing) => setText(currentPath), []);
  const { follow, refuse, ...state } = useServerListing(showPath);
  useEffect(() => void follow(listStartFolder(initialPath)), [follow, initialPath]);

  const open = (path: string) => {
    setSelectedPath(undefined);
    void follow(desktopApi().listServerDirectory(path));
  };
  const typed = text.trim();
  const submit = (event: FormEvent) => {
    event.preventDefault();
    // React would hand it on to a form around whoever draws this dialog.
    event.stopPropagation();
    if (isWrongPlatformPath(typed, state.listing?.currentPath)) refuse(t('serverFolders.wrongPlatform'));
    else if (typed) open(typed);
  };
  const chosen = selectedPath ?? state.listing?.currentPath ?? typed;
  return (
    <>
      <div className="flex min-h-0 flex-col gap-2">
        <form className="flex gap-2" onSubmit={submit}>
          <Input
            className="font-mono"
            aria-label={t('common.enterPath')}
            placeholder={t('common.enterPath')}
            value={text}
            onChange={(event) => setText(event.target.value)}
          />
          <Button variant="outline" disabled={state.isLoading}>
            {t('serverFolders.go')}
          </Button>
        </form>
        <Breadcrumbs listing={state.listing} onOpen={open} />
        <div className="border-line flex h-[300px] flex-col overflow-y-auto rounded-lg border p-1">
          <FolderList {...state} selectedPath={selectedPath} onHighlight={setSelectedPath} onOpen={open} />
        </div>
      </div>
      <Footer onChoose={chosen ? () => onSelect(chosen) : undefined} onCancel={onCancel} />
    </>
  );
}

function ManualPicker({ onSelect, onCancel }: PickerProps) {
  const { t } = useTranslation();
  const [text, setText] = useState('');
  const [serverHome, setServerHome] = useState<string>();
  const [isRefused, setRefused] = useState(false);
  // This machine's home would say nothing of the server's platform. Without an answer no path is refused.
  useEffect(
    () =>
      void desktopApi()
        .getServerHomeDir()
        .then(setServerHome, () => undefined),
    [],
  );
  const typed = text.trim();
  const choose = () => (isWrongPlatformPath(typed, serverHome) ? setRefused(true) : onSelect(typed));
  return (
    <>
      <label className="flex flex-col gap-2">
        <span className="text-muted">{t('serverFolders.enterFullPath')}</span>
        <Input
          className="font-mono"
          placeholder="/Users/username/projects/my-project"
          value={text}
          onChange={(event) => {
            setText(event.target.value);
            setRefused(false);
          }}
          onKeyDown={({ key, nativeEvent }) => key === 'Enter' && !nativeEvent.isComposing && typed && choose()}
        />
      </label>
      {isRefused && (
        <p role="alert" className="text-destructive-ink">
          {t('serverFolders.wrongPlatform')}
        </p>
      )}
      <Footer onChoose={typed ? choose : undefined} onCancel={onCancel} />
    </>
  );
}

interface ServerDirectoryBrowserProps extends PickerProps {
  open: boolean;
  /** "manual" for a server that lists no folders. */
  mode: 'browse' | 'manual';
}

/** Picks a folder of a remote server, where the system's own dialog would show the wrong machine. */
export function ServerDirectoryBrowser({ open, mode, ...picker }: ServerDirectoryBrowserProps) {
  const { t } = useTranslation();
  const Picker = mode === 'browse' ? BrowsePicker : ManualPicker;
  const isRemote = useTransportConnectionState()?.mode === 'remote';
  return (
    <Dialog open={open} onOpenChange={(next) => !next && picker.onCancel()}>
      {open && (
        <DialogContent className="max-w-lg">
          <DialogHeader title={t(isRemote ? 'settings.server.selectDirectory' : 'shell.chooseFolder')} />
          <Picker {...picker} />
        </DialogContent>
      )}
    </Dialog>
  );
}
