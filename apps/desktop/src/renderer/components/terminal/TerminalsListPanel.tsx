/*
 * Lists the workspace's terminals and lets the user open, choose and close them. The choice lives
 * in the route and not in this panel: a click or a new terminal navigates, and the chosen id comes
 * back through the navigator's state. The records come from useTerminals, which also asks before
 * it ends a busy shell.
 */
import { IconButton, StyledDropdownMenuItem } from '@velto/ui';
import { Plus, SquareTerminal } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { terminalSelection } from '../../atoms/entities/entity-selection.ts';
import type { TerminalEntry } from '../../atoms/terminals.ts';
import { navigate, routes } from '../../lib/navigate.ts';
import type { NavigatorProps } from '../../lib/navigation/page-id.ts';
import { EntityPanel } from '../entities/EntityPanel.tsx';
import { NavigatorPanel } from '../panel/Panel.tsx';
import { Button } from '../ui/button.tsx';
import { EntityListEmptyScreen } from '../ui/entity/entity-list-empty.tsx';
import { showFailure } from '../ui/show-failure.ts';
import { useTerminals } from './use-terminals.ts';

/**
 * Goes without an id once the chosen terminal is closed, so that the route no longer names a
 * record that is gone.
 */
const show = (id?: string) => navigate(routes.view.terminals(id));

export function TerminalsListPanel({ state }: NavigatorProps<'terminals'>) {
  const { t } = useTranslation();
  const { terminals, add, close } = useTerminals();
  const selectedId = state.details?.terminalId;
  // The answer is false when the user keeps a busy terminal, and then nothing moves. Closing a
  // terminal other than the chosen one leaves the view where it is. A failed close is shown and
  // does not navigate.
  const closeAndLeave = (terminal: TerminalEntry) =>
    close(terminal).then((isClosed) => isClosed && terminal.id === selectedId && show(), showFailure);
  // The new record's id goes straight on to the route, so a terminal is chosen as soon as it is
  // added.
  const open = () => void add().then(show, showFailure);
  const addButton = <IconButton icon={<Plus />} label={t('terminal.new')} onClick={open} />;
  return (
    <NavigatorPanel title={t('sidebar.terminals')} headerActions={addButton}>
      <EntityPanel
        placeId="terminals list"
        containerProps={{ 'aria-label': t('sidebar.terminals'), 'data-list-role': 'terminals' }}
        items={terminals}
        getId={({ id }) => id}
        getLabel={({ title }) => title}
        selection={terminalSelection}
        selectedId={selectedId}
        onItemClick={({ id }) => show(id)}
        emptyState={
          <EntityListEmptyScreen
            icon={<SquareTerminal />}
            title={t('terminal.none')}
            description={t('terminal.emptyDescription')}
          >
            <Button variant="outline" onClick={open}>
              {t('terminal.new')}
            </Button>
          </EntityListEmptyScreen>
        }
        mapItem={(terminal) => ({
          title: terminal.title,
          subtitle: terminal.cwd,
          icon: <SquareTerminal className="text-faint size-4" />,
          menu: (
            <StyledDropdownMenuItem variant="destructive" onClick={() => void closeAndLeave(terminal)}>
              {t('terminal.close')}
            </StyledDropdownMenuItem>
          ),
        })}
      />
    </NavigatorPanel>
  );
}
