/*
 * Shows the files of one session as a tree that folds. The section draws the frame, and LiveTree
 * takes the files and the folding state from useSessionFiles, or shows a line of text while there
 * is nothing to list. From there FileTree and FileTreeItem call each other level by level and hand
 * the same expanded paths and toggle down, so the folding of the whole tree is held in one place.
 */
import type { SessionFile } from '@velto/shared/protocol/sessions';
import { cn, escapeToLine, StyledDropdownMenuItem, usePlatform } from '@velto/ui';
import { ChevronRight, Folder, FolderOpen } from 'lucide-react';
import type { CSSProperties } from 'react';
import { useTranslation } from 'react-i18next';
import { formatDecimal } from '../../lib/figures.ts';
import { ContextMenu } from '../ui/context-menu.tsx';
import { Collapsible, CollapsibleContent } from '../ui/display/collapsible.tsx';
import { FileThumbnail } from './FileThumbnail.tsx';
import { useSessionFiles } from './use-session-files.ts';

export interface SessionFilesSectionProps {
  sessionId?: string;
  sessionFolderPath?: string;
  hideHeader?: boolean;
  className?: string;
}

interface Folding {
  expanded: string[];
  toggle: (path: string) => void;
}

/** The rows of a folder that opens come in one after another, and leave in the reverse order. */
const SLIDING_IN = cn(
  'transition-[opacity,translate] delay-[calc(10ms+var(--position)*25ms)] duration-150',
  'group-data-starting-style/folder:-translate-x-2 group-data-starting-style/folder:opacity-0',
  'group-data-ending-style/folder:-translate-x-2 group-data-ending-style/folder:opacity-0',
  'group-data-ending-style/folder:delay-[calc(var(--below)*15ms)] group-data-ending-style/folder:duration-100',
);
/**
 * Caps both delays, so a long folder isn't slow to open or close: the row at position 12 and those
 * after it come in after 10 + 12 * 25 = 310 ms, and none waits longer than 12 * 15 = 180 ms to
 * leave.
 */
const LAST_DELAYED_ROW = 12;

/**
 * An unknown size gives an empty text, while 0 gives "0 B". 1536 bytes are 1536 / 1024 = 1.5 KB,
 * and from 1024 ** 2 bytes on the unit stays MB, however large the file.
 */
export function formatFileSize(bytes?: number): string {
  if (bytes === undefined) return '';
  if (bytes < 1024) return `${bytes} B`;
  return bytes < 1024 ** 2 ? `${formatDecimal(bytes / 1024, 1)} KB` : `${formatDecimal(bytes / 1024 ** 2, 1)} MB`;
}

/**
 * Both icons are rendered, and CSS swaps them while the pointer is over the row that carries
 * group/row.
 */
function FolderMark({ isOpen }: { isOpen: boolean }) {
  const Icon = isOpen ? FolderOpen : Folder;
  return (
    <span className="text-faint shrink-0 [&>svg]:size-3.5">
      <Icon className="group-hover/row:hidden" />
      <ChevronRight className={cn('hidden group-hover/row:block', isOpen && 'rotate-90')} />
    </span>
  );
}

/**
 * A row with children folds on a click and opens its folder on a double click. Other rows open on
 * a click, and detail < 2 keeps the second click of a double click from opening them twice; a key
 * press arrives with detail 0 and opens them too.
 */
function FileTreeItem({
  file,
  position,
  below,
  ...folding
}: Folding & { file: SessionFile; position: number; below: number }) {
  const { t } = useTranslation();
  const { onOpenFile, onOpenFileExternal, onRevealInFinder, fileManagerName: fileManager } = usePlatform();
  const { path, name, children = [] } = file;
  const isFolder = file.type === 'directory';
  const isOpen = folding.expanded.includes(path);
  // Without a handler from the platform for this type, opening does nothing.
  const open = () => (isFolder ? onOpenFileExternal : onOpenFile)?.(path);
  // Goes by the children and not by the type: an empty folder has nothing to unfold and opens on a
  // click like a file, so it gets the file's hint.
  const hint = t(children.length > 0 ? 'chat.sessionFolderHint' : 'chat.sessionFileHint');
  // In a folder of three, the first row has position 0 and below 2, the last one 2 and 0. So the
  // first row comes in first and the last one leaves first.
  const turns = { '--position': Math.min(position, LAST_DELAYED_ROW), '--below': Math.min(below, LAST_DELAYED_ROW) };
  const menu = (
    <>
      {!isFolder && <StyledDropdownMenuItem onClick={open}>{t('chat.openFile')}</StyledDropdownMenuItem>}
      <StyledDropdownMenuItem disabled={!onRevealInFinder} onClick={() => onRevealInFinder?.(path)}>
        {t('chat.showInFileManager', { fileManager })}
      </StyledDropdownMenuItem>
    </>
  );
  return (
    <li className={SLIDING_IN} style={turns as CSSProperties}>
      <ContextMenu menu={menu}>
        <button
          type="button"
          aria-expanded={isFolder ? isOpen : undefined}
          title={`${escapeToLine(path)}\n${isFolder ? t('link.folder') : formatFileSize(file.size)}\n\n${hint}`}
          className="group/row hover:bg-fill-2 flex h-7 w-full items-center gap-2 rounded-sm px-2 text-left"
          onClick={({ detail }) => (children.length > 0 ? folding.toggle(path) : detail < 2 && open())}
          onDoubleClick={children.length > 0 ? open : undefined}
        >
          {isFolder ? <FolderMark isOpen={isOpen} /> : <FileThumbnail path={path} size={file.size} />}
          <span className="truncate">{escapeToLine(name)}</span>
        </button>
      </ContextMenu>
      {children.length > 0 && (
        <Collapsible open={isOpen}>
          <CollapsibleContent className="group/folder border-line ml-3.5 border-l pl-[5px]">
            <FileTree files={children} {...folding} />
          </CollapsibleContent>
        </Collapsible>
      )}
    </li>
  );
}

/**
 * The index counts within one folder, so the delays start afresh on each level.
 */
function FileTree({ files, ...folding }: Folding & { files: SessionFile[] }) {
  return (
    <ul>
      {files.map((file, index) => (
        <FileTreeItem key={file.path} file={file} position={index} below={files.length - 1 - index} {...folding} />
      ))}
    </ul>
  );
}

/**
 * Mounted with the session id as its key, so another session gets a new instance and takes over no
 * component state.
 */
function LiveTree({ sessionId }: { sessionId: string }) {
  const { t } = useTranslation();
  const { files, ...folding } = useSessionFiles(sessionId);
  if (Array.isArray(files) && files.length > 0) return <FileTree files={files} {...folding} />;
  // Reached with an empty list or with one of the states that are strings. An empty list counts as
  // settled and gets the text for no files.
  const settled = files === 'failed' ? 'chat.sessionFilesFailed' : 'chat.sessionFilesEmpty';
  return <p className="text-faint px-2 py-1.5">{t(files === 'loading' ? 'chat.sessionFilesLoading' : settled)}</p>;
}

/** What lies in a session's folder: what the agent wrote, attachments, plans, downloads. */
export function SessionFilesSection({ sessionId, sessionFolderPath, hideHeader, className }: SessionFilesSectionProps) {
  const { t } = useTranslation();
  const { onRevealInFinder, fileManagerName: fileManager } = usePlatform();
  // Must stay below the hooks, which React needs to run in the same order on each render.
  if (!sessionId) return null;
  return (
    <section className={cn('flex min-h-0 flex-col', className)}>
      {!hideHeader && (
        <header className="flex h-7 shrink-0 items-center justify-between gap-3 px-2 text-sm">
          <h3 className="text-faint font-medium">{t('chat.sessionFiles')}</h3>
          {sessionFolderPath && onRevealInFinder && (
            <button
              type="button"
              className="text-muted truncate hover:underline"
              onClick={() => onRevealInFinder(sessionFolderPath)}
            >
              {t('chat.viewInFileManager', { fileManager })}
            </button>
          )}
        </header>
      )}
      <div className="min-h-0 overflow-x-hidden overflow-y-auto">
        <LiveTree key={sessionId} sessionId={sessionId} />
      </div>
    </section>
  );
}
