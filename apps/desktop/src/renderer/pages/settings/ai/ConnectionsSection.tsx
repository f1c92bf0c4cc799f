/*
 * Lists the AI connections from the app shell context and carries out what their rows ask for.
 * Changes to stored data go to the desktop API as promises wrapped by the shared connection-change
 * hook, while adding, editing and signing in again are handed to the wizard by setting its atom.
 * Renaming uses a dialog held in local state. The section can also be scrolled into view on
 * request, through a focus atom that other code may set.
 */
import type { LlmConnection } from '@velto/shared/config/llm/llm-connections';
import { useAtom, useSetAtom } from 'jotai';
import { Plus } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { settingsFocusAtom } from '../../../atoms/overlays.ts';
import { connectionWizardAtom } from '../../../atoms/shell.ts';
import { SettingsCard, SettingsCardContent, SettingsSection } from '../../../components/settings/index.ts';
import { Button } from '../../../components/ui/button.tsx';
import { confirmDeletion } from '../../../components/ui/confirm.ts';
import { NameDialog } from '../../../components/ui/name-dialog.tsx';
import { useAppShellContext } from '../../../context/AppShellContext.tsx';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { ConnectionRow } from './ConnectionRow.tsx';
import { isDuplicateAccount } from './describe-connection.ts';
import { useConnectionChange } from './use-connection-change.ts';

/**
 * Returns a ref that must sit on the section's outer element, since that is what gets scrolled.
 */
function useLanding() {
  const section = useRef<HTMLDivElement>(null);
  const [focus, setFocus] = useAtom(settingsFocusAtom);
  useEffect(() => {
    // Requests for other places are left in the atom untouched.
    if (focus !== 'ai.connections') return;
    section.current?.scrollIntoView({ block: 'nearest' });
    // Clearing the request makes it work once; a later request for the same place is then a change
    // again and scrolls anew.
    setFocus(null);
  }, [focus, setFocus]);
  return section;
}

function Connections() {
  const { t } = useTranslation();
  const { llmConnections } = useAppShellContext();
  const openWizard = useSetAtom(connectionWizardAtom);
  const { apply, change } = useConnectionChange();
  // The connection whose rename dialog is open; undefined keeps the dialog closed. Its slug, not
  // its name, identifies it when saving.
  const [renamed, setRenamed] = useState<LlmConnection>();
  const api = desktopApi();
  // Nothing is deleted until the confirmation resolves to a truthy value. The API call is made
  // inside the condition, because calling it earlier would already start the deletion.
  const remove = async ({ slug, name }: LlmConnection) => {
    if (await confirmDeletion(name)) change(api.deleteLlmConnection(slug));
  };
  return (
    <>
      <SettingsCard>
        {llmConnections.length === 0 && (
          <SettingsCardContent className="text-muted">{t('settings.ai.noConnections')}</SettingsCardContent>
        )}
        {llmConnections.map((connection) => {
          // The slug serves as React key and as the id in API calls, so a row keeps its validation
          // state when its connection is renamed.
          const { slug, authType } = connection;
          return (
            <ConnectionRow
              key={slug}
              connection={connection}
              isLastConnection={llmConnections.length === 1}
              isDuplicateAccount={isDuplicateAccount(connection, llmConnections)}
              onRenameClick={() => setRenamed(connection)}
              onSetDefault={() => change(api.setDefaultLlmConnection(slug))}
              onEdit={() => openWizard({ kind: authType === 'oauth' ? 'reauth' : 'edit', slug })}
              onSetMidStreamBehavior={(midStreamBehavior) => change(api.saveLlmConnection({ slug, midStreamBehavior }))}
              onDelete={() => void remove(connection)}
            />
          );
        })}
      </SettingsCard>
      {renamed && (
        <NameDialog
          title={t('common.rename')}
          initialValue={renamed.name}
          onSave={(name) => apply(api.saveLlmConnection({ slug: renamed.slug, name }))}
          onClose={() => setRenamed(undefined)}
        />
      )}
    </>
  );
}

export function ConnectionsSection() {
  const { t } = useTranslation();
  const openWizard = useSetAtom(connectionWizardAtom);
  return (
    <div ref={useLanding()}>
      <SettingsSection title={t('settings.ai.connections')}>
        <Connections />
        <Button variant="outline" size="sm" className="self-start" onClick={() => openWizard({ kind: 'add' })}>
          <Plus />
          {t('settings.ai.addConnection')}
        </Button>
      </SettingsSection>
    </div>
  );
}
