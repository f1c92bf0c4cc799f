/*
 * Dialog for choosing a folder on the server, either by browsing its listings or by typing a full
 * path. In browse mode the requests go through follow, and a listing that arrives writes its path
 * into the text field through showPath, unless the user has typed since. The ref isTyped carries
 * that distinction: typing sets it, opening a folder clears it. A typed path is opened before it
 * is handed over, so the caller gets the path the server answered with. Manual mode can only
 * compare the platform of the path with that of the server's home.
 */
import { useCallback, useEffect, useLayoutEffect, useRef, useState, type FormEvent } from 'react';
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

/**
 * Without onChoose the select button is disabled, so one prop tells both whether a choice is
 * possible and what it does.
 */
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
  const field = useRef<HTMLInputElement>(null);
  /** A path that nobody has looked at yet. */
  const isTyped = useRef(false);
  // Only a ref and a state setter are used, so the empty dependency list cannot leave it with
  // stale values.
  const showPath = useCallback(({ currentPath }: Listing) => {
    // The first folder can come when a path is being typed already.
    if (!isTyped.current) setText(currentPath);
  }, []);
  // Whoever goes on to type means another path, and not the end of this one.
  useLayoutEffect(() => {
    if (!isTyped.current && document.activeElement === field.current) field.current?.select();
  }, [text]);
  const { follow, refuse, ...state } = useServerListing(showPath);
  // The void makes the effect return undefined, as React would take a returned promise for a
  // cleanup function.
  useEffect(() => void follow(listStartFolder(initialPath)), [follow, initialPath]);

  // Clearing isTyped before the request lets showPath put the answer's path into the field; typing
  // while it is pending sets the flag again and keeps the new text. The highlight goes because it
  // belongs to the folder being left.
  const open = (path: string) => {
    setSelectedPath(undefined);
    isTyped.current = false;
    return follow(desktopApi().listServerDirectory(path));
  };
  const typed = text.trim();
  // Gives the opened listing, or undefined for an empty or refused path. Before the first listing
  // there is no server path to compare with, so nothing is refused then.
  const openTyped = async () => {
    if (typed && !isWrongPlatformPath(typed, state.listing?.currentPath)) return open(typed);
    if (typed) refuse(t('serverFolders.wrongPlatform'));
    return undefined;
  };
  const submit = (event: FormEvent) => {
    event.preventDefault();
    // React would hand it on to a form around whoever draws this dialog.
    event.stopPropagation();
    void openTyped();
  };
  // A highlighted row goes before the open folder, and that before the typed text, which counts
  // here only until a listing is there. With /home/ada open and /home/ada/src highlighted, the
  // result is /home/ada/src.
  const chosen = selectedPath ?? state.listing?.currentPath ?? typed;
  const choose = async () => {
    // Typed text that was not opened yet is opened first: for /work the folder is listed, and the
    // currentPath of the answer goes to onSelect. If no listing comes back, path is undefined and
    // onSelect is not called.
    const isUnseen = isTyped.current && typed && !selectedPath;
    const path = isUnseen ? (await openTyped())?.currentPath : chosen;
    if (path) onSelect(path);
  };
  return (
    <>
      <div className="flex min-h-0 flex-col gap-2">
        <form className="flex gap-2" onSubmit={submit}>
          <Input
            ref={field}
            className="font-mono"
            aria-label={t('common.enterPath')}
            placeholder={t('common.enterPath')}
            value={text}
            onChange={(event) => {
              isTyped.current = true;
              // A row left highlighted would win over the typed text when choosing.
              setSelectedPath(undefined);
              setText(event.target.value);
            }}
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
      <Footer onChoose={chosen ? () => void choose() : undefined} onCancel={onCancel} />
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
  // A refusal leaves the dialog open, with its message shown until the text is edited.
  const choose = () => (isWrongPlatformPath(typed, serverHome) ? setRefused(true) : onSelect(typed));
  // Enter chooses as well, but not while an input method is composing, when the key only confirms
  // characters.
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
  // Whether the dialog is open stays with the caller: a request to close only calls onCancel. The
  // picker is mounted just while open, so each opening starts with an empty field and asks the
  // server afresh.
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
