/*
 * Shows the default AI connection in a pill and offers a menu to pick another, add one or manage
 * them. ConnectionItems is the body of that menu, exported so that the narrow bar can use it in a
 * submenu, and AirConnectionsPill puts it in a dropdown. Both read the connections and the default
 * from the shell context. A choice is saved through setDefaultConnection and not kept here, so
 * what is shown changes only when the context does.
 */
import {
  DropdownMenu,
  DropdownMenuLabel,
  MenuChoices,
  DropdownMenuTrigger,
  StyledDropdownMenuContent,
  StyledDropdownMenuSeparator,
} from '@velto/ui';
import { useSetAtom } from 'jotai';
import { KeyRound, Plus, Settings2 } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { airSettingsAtom } from '../../../../atoms/air.ts';
import { settingsFocusAtom } from '../../../../atoms/overlays.ts';
import { connectionWizardAtom } from '../../../../atoms/shell.ts';
import { useAppShellContext } from '../../../../context/AppShellContext.tsx';
import { desktopApi } from '../../../../lib/desktop-api.ts';
import { announceSettingsChange } from '../../../../lib/settings-changes.ts';
import { useConnectionChange } from '../../../../pages/settings/ai/use-connection-change.ts';
import { ConnectionIcon } from '../../../ui/display/connection-icon.tsx';
import { MenuEntry } from '../../../ui/menu-entry.tsx';
import { PillButton } from './Pill.tsx';

/** Changes the default that is in force here: the workspace's own if it has one, else the application's. */
async function setDefaultConnection(workspaceId: string, slug: string): Promise<unknown> {
  const api = desktopApi();
  // Settings that are missing count as no default of its own. Picking a connection in such a
  // workspace therefore changes the application's default, which reaches further than this
  // workspace.
  if (!(await api.getWorkspaceSettings(workspaceId))?.defaultLlmConnection) return api.setDefaultLlmConnection(slug);
  await api.updateWorkspaceSetting(workspaceId, 'defaultLlmConnection', slug);
  // Comes after the awaited update, so that whoever reads the settings on this signal finds the
  // new value.
  return announceSettingsChange();
}

export function ConnectionItems() {
  const { t } = useTranslation();
  const { llmConnections, workspaceDefaultLlmConnection, activeWorkspaceId } = useAppShellContext();
  // It is handed the promise of a save that is already running, not a function to call.
  const { change } = useConnectionChange();
  const openWizard = useSetAtom(connectionWizardAtom);
  const openSettings = useSetAtom(airSettingsAtom);
  const landOn = useSetAtom(settingsFocusAtom);
  const manage = () => {
    // The focus is set before the settings open, so it is in place by the time the page is shown.
    landOn('ai.connections');
    openSettings('ai');
  };
  // Without connections there is nothing to choose, so the label, the choices and the separator go
  // together, leaving the two entries below.
  return (
    <>
      {llmConnections.length > 0 && (
        <>
          <DropdownMenuLabel>{t('air.connections.default')}</DropdownMenuLabel>
          <MenuChoices
            value={workspaceDefaultLlmConnection}
            choices={llmConnections.map((connection) => ({
              value: connection.slug,
              label: connection.name,
              icon: <ConnectionIcon connection={connection} />,
            }))}
            onChange={(slug) => change(setDefaultConnection(activeWorkspaceId, slug))}
          />
          <StyledDropdownMenuSeparator />
        </>
      )}
      <MenuEntry icon={Plus} label={t('settings.ai.addConnection')} onClick={() => openWizard({ kind: 'add' })} />
      <MenuEntry icon={Settings2} label={t('air.connections.manage')} onClick={manage} />
    </>
  );
}

export function AirConnectionsPill() {
  const { t } = useTranslation();
  const { llmConnections, workspaceDefaultLlmConnection } = useAppShellContext();
  // The default may be unset or name a slug that isn't in the list. Both give undefined, and with
  // it the key icon and the text for none.
  const connection = llmConnections.find(({ slug }) => slug === workspaceDefaultLlmConnection);
  const icon = connection ? (
    <ConnectionIcon connection={connection} />
  ) : (
    <KeyRound className="text-muted size-4 shrink-0" />
  );
  // Below 900 px the text is hidden with sr-only instead of being removed, so the button keeps its
  // accessible name. The selector relies on PillButton giving its text the truncate class.
  return (
    <DropdownMenu>
      <DropdownMenuTrigger>
        {/* In a narrow window its words would leave none to the names of the workspace and the canvas. */}
        <PillButton icon={icon} className="text-muted max-w-48 font-normal max-[900px]:[&>.truncate]:sr-only">
          {connection?.name ?? t('air.connections.none')}
        </PillButton>
      </DropdownMenuTrigger>
      <StyledDropdownMenuContent align="end" sideOffset={10} minWidth="min-w-60">
        <ConnectionItems />
      </StyledDropdownMenuContent>
    </DropdownMenu>
  );
}
