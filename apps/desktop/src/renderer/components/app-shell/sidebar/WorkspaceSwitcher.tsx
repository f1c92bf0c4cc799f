/*
 * Shows the active workspace as a button that opens a menu, with a radio item for each workspace
 * and below them one for a new window. A choice is handed to onSelectWorkspace, and the selected
 * item follows activeWorkspaceId from the context, so nothing is marked ahead of the switch
 * itself. Failures of either action go to reportError.
 */
import {
  DropdownMenu,
  DropdownMenuRadioGroup,
  DropdownMenuTrigger,
  StyledDropdownMenuContent,
  StyledDropdownMenuItem,
  StyledDropdownMenuRadioItem,
  StyledDropdownMenuSeparator,
} from '@velto/ui';
import { AppWindow, ChevronsUpDown } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { useAppShellContext } from '../../../context/AppShellContext.tsx';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { reportError } from '../../../lib/error-reporter.ts';

/** Two letters on a plain tile: a workspace is told by its name, not by a colour that means nothing. */
function Monogram({ name }: { name: string }) {
  // Takes the first letter of each word, of which the tile shows two at most: "My Big Project"
  // gives MB, and a single word gives one letter. An empty name gives an empty tile and no error.
  const letters = name.split(/\s+/).map((word) => word.charAt(0));
  return (
    <span
      aria-hidden
      className="bg-foreground text-background flex size-5 shrink-0 items-center justify-center rounded-sm text-[9px] font-bold tracking-tight"
    >
      {letters.slice(0, 2).join('').toUpperCase()}
    </span>
  );
}

export function WorkspaceSwitcher() {
  const { t } = useTranslation();
  const { workspaces, activeWorkspaceId, onSelectWorkspace } = useAppShellContext();
  // Undefined when no workspace has the active id. The button then shows "?" on its tile and no
  // name, and still opens the menu to choose from.
  const active = workspaces.find(({ id }) => id === activeWorkspaceId);
  const select = (id: string) => void onSelectWorkspace(id).catch(reportError);
  return (
    <DropdownMenu>
      <DropdownMenuTrigger>
        <button
          type="button"
          aria-label={`${t('workspace.switch')}: ${active?.name ?? ''}`}
          className="hover:bg-fill-2 data-[popup-open]:bg-fill-2 flex h-9 min-w-0 items-center gap-2.5 rounded-md px-2 text-left"
        >
          <Monogram name={active?.name ?? '?'} />
          <span className="min-w-0 flex-1 truncate font-semibold">{active?.name}</span>
          <ChevronsUpDown className="text-ghost size-3.5 shrink-0" />
        </button>
      </DropdownMenuTrigger>
      <StyledDropdownMenuContent minWidth="min-w-56">
        <DropdownMenuRadioGroup value={activeWorkspaceId} onValueChange={(id) => select(id as string)}>
          {workspaces.map(({ id, name }) => (
            <StyledDropdownMenuRadioItem key={id} value={id} icon={<Monogram name={name} />}>
              {name}
            </StyledDropdownMenuRadioItem>
          ))}
        </DropdownMenuRadioGroup>
        <StyledDropdownMenuSeparator />
        <StyledDropdownMenuItem onClick={() => void desktopApi().menuNewWindow().catch(reportError)}>
          <AppWindow />
          {t('menu.newWindow')}
        </StyledDropdownMenuItem>
      </StyledDropdownMenuContent>
    </DropdownMenu>
  );
}
