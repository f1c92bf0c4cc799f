import {
  DropdownMenu,
  DropdownMenuTrigger,
  Hint,
  StyledDropdownMenuContent,
  StyledDropdownMenuItem,
  StyledDropdownMenuSeparator,
} from '@velto/ui';
import { Check, Folder, FolderOpen, RotateCcw, X } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { getPathBasename } from '../../../lib/platform.ts';
import { ServerDirectoryBrowser } from '../../server-directory/ServerDirectoryBrowser.tsx';
import { useWorkingDirectory, type WorkingDirectoryInput } from './use-working-directory.ts';
import { formatPathForDisplay } from './working-directory.ts';

function FolderName({ name, path }: { name: string; path: string }) {
  return (
    <span className="flex min-w-0 flex-1 items-baseline gap-2">
      <span className="shrink-0">{name}</span>
      <span className="text-faint truncate text-sm">{path}</span>
    </span>
  );
}

/** Chooses the folder that the agent works in. */
export function WorkingDirectorySelector(props: WorkingDirectoryInput & { isEmptySession: boolean }) {
  const { t } = useTranslation();
  const { workingDirectory = '', isEmptySession } = props;
  const state = useWorkingDirectory(props);
  const { hasFolder, folderName, showReset, sortedRecent, homeDir, gitBranch, picker } = state;
  const path = formatPathForDisplay(workingDirectory, homeDir);
  const hint = hasFolder
    ? [`${t('chat.workingDirectory')} ${path}`, gitBranch && t('chat.onBranch', { branch: gitBranch })]
    : [t('chat.chooseWorkingDirectory')];
  const label = folderName ?? t('chat.workInFolder');
  const menu = (
    <DropdownMenu onOpenChange={(open) => open && state.reload()}>
      <Hint label={hint.filter(Boolean).join(' · ')}>
        <span className="flex min-w-0">
          <DropdownMenuTrigger>
            <button
              type="button"
              aria-label={`${t('chat.workingDirectory')}: ${label}`}
              className="text-muted hover:bg-fill-2 hover:text-foreground data-[popup-open]:bg-fill-2 flex h-7 min-w-0 items-center gap-1.5 rounded-md px-2 [&>svg]:size-4 [&>svg]:shrink-0"
            >
              <Folder strokeWidth={1.75} />
              {(hasFolder || isEmptySession) && (
                <span className="max-w-40 truncate max-md:hidden @max-lg/panel:hidden">{label}</span>
              )}
            </button>
          </DropdownMenuTrigger>
        </span>
      </Hint>
      <StyledDropdownMenuContent side="top" sideOffset={8} minWidth="min-w-56 max-w-[400px]">
        {hasFolder && (
          <div className="flex min-h-7 items-center gap-2 px-2 py-1 font-medium">
            <Folder className="size-3.5 shrink-0" />
            <FolderName name={folderName ?? workingDirectory} path={path} />
            <Check className="size-3.5 shrink-0" />
          </div>
        )}
        {hasFolder && sortedRecent.length > 0 && <StyledDropdownMenuSeparator />}
        {sortedRecent.length > 0 && (
          <div className="max-h-50 overflow-y-auto">
            {sortedRecent.map((recent) => (
              <StyledDropdownMenuItem key={recent} className="group/row" onClick={() => state.selectRecent(recent)}>
                <Folder />
                <FolderName name={getPathBasename(recent) || recent} path={formatPathForDisplay(recent, homeDir)} />
                <button
                  type="button"
                  tabIndex={-1}
                  aria-label={t('chat.removeRecentFolder', { name: recent })}
                  className="text-faint hover:text-foreground invisible grid size-5 shrink-0 place-items-center rounded-xs group-hover/row:visible pointer-coarse:visible [&>svg]:size-3.5"
                  onClick={(event) => {
                    // The row itself would choose the folder.
                    event.stopPropagation();
                    state.removeRecent(recent);
                  }}
                >
                  <X />
                </button>
              </StyledDropdownMenuItem>
            ))}
          </div>
        )}
        {(hasFolder || sortedRecent.length > 0) && <StyledDropdownMenuSeparator />}
        <StyledDropdownMenuItem onClick={() => void picker.pickDirectory()}>
          <FolderOpen />
          {t('chat.chooseFolder')}
        </StyledDropdownMenuItem>
        {showReset && (
          <StyledDropdownMenuItem onClick={state.reset}>
            <RotateCcw />
            {t('common.reset')}
          </StyledDropdownMenuItem>
        )}
      </StyledDropdownMenuContent>
    </DropdownMenu>
  );
  return (
    <>
      {menu}
      <ServerDirectoryBrowser
        open={picker.showServerBrowser}
        mode={picker.serverBrowserMode}
        initialPath={hasFolder ? workingDirectory : undefined}
        onSelect={picker.confirmServerBrowser}
        onCancel={picker.cancelServerBrowser}
      />
    </>
  );
}
