/*
 * Lists the triggers of the active workspace and lets the user add, switch, edit, rotate and
 * delete them. A hook loads the triggers together with the server that would take webhook
 * deliveries, and repeats this on a timer. Changes go to the desktop API and are followed by a
 * reload, so the list shows what was stored and not what was asked for. Between the two, a little
 * local state covers the open dialog, a new secret and a switch just flipped.
 */
import type { TriggerInput, TriggerView } from '@velto/shared/protocol/automations';
import { Plus } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useActiveWorkspace, useAppShellContext, useIsWorkElsewhere } from '../../../context/AppShellContext.tsx';
import { useAnswer } from '../../../hooks/use-answer.ts';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { useInterval } from '../../../lib/use-interval.ts';
import { SettingsCard, SettingsPage, SettingsSection } from '../../settings/index.ts';
import { Button } from '../../ui/button.tsx';
import { showFailure } from '../../ui/show-failure.ts';
import { toast } from '../../ui/toaster.tsx';
import { TriggerCard } from './TriggerCard.tsx';
import { TriggerDialog } from './TriggerDialog.tsx';
import { ownServer, serverAt, webhookAddress } from './webhook-address.ts';

/** Connections come and go by themselves, and nothing announces it. */
const POLL_MS = 5000;

function useTriggers() {
  const { t } = useTranslation();
  const { activeWorkspaceId: workspaceId } = useAppShellContext();
  const remote = useActiveWorkspace()?.remoteServer;
  // Both parts are loaded as one answer, so the addresses and the list they belong to change
  // together.
  const { value, error, isLoading, reload } = useAnswer(async () => {
    const api = desktopApi();
    const { mode, url } = await api.getTransportConnectionState();
    // With a remote connection the server is read from the address in use. Otherwise this
    // machine's status is asked for, and a failure there becomes undefined, so the triggers still
    // load and just the webhook addresses are missing.
    const listening = mode === 'remote' ? serverAt(url) : api.getServerStatus().then(ownServer, () => undefined);
    const [triggers, server] = await Promise.all([api.getTriggers(workspaceId), listening]);
    return { triggers, server };
  });
  useInterval(reload, POLL_MS);
  // True when a refresh failed but an earlier list is still at hand. The effect below runs when
  // this changes, so a flag that stays true over several polls gives one toast and not one every
  // five seconds.
  const hasFailed = Boolean(value && error);
  useEffect(() => {
    if (hasFailed) toast.error(t('settings.triggers.failedToLoad'));
  }, [hasFailed, t]);
  // The path of a webhook needs the id the workspace has on the remote server, which can differ
  // from the local one. Other transports show the address they connect to.
  const addressOf = ({ id, transport, url }: TriggerView) =>
    transport === 'webhook' ? webhookAddress(value?.server, remote?.remoteWorkspaceId ?? workspaceId, id) : url;
  // The error reaches the page just while nothing has loaded. After that the old list stays up and
  // the toast reports the failure.
  return {
    triggers: value?.triggers ?? [],
    server: value?.server,
    addressOf,
    load: { isLoading, error: value ? undefined : error, reload },
  };
}

export function TriggersSettingsPage() {
  const { t } = useTranslation();
  const { activeWorkspaceId: workspaceId } = useAppShellContext();
  const isRemote = useIsWorkElsewhere();
  const { triggers, server, addressOf, load } = useTriggers();
  // Undefined means closed, {} opens the dialog for a new trigger, and { editing } opens it for an
  // existing one.
  const [dialog, setDialog] = useState<{ editing?: TriggerInput }>();
  // Holds one secret at a time, so rotating a second trigger hides the first. It lives in this
  // component's state and is gone once the page is left.
  const [revealed, setRevealed] = useState<{ id: string; secret: string }>();
  // Shown in place of the listed record until the next load replaces that.
  const [flipped, setFlipped] = useState<{ trigger: TriggerView; enabled: boolean }>();
  const api = desktopApi();
  // Reloads after a failure as well, so a switch that could not be saved goes back to its stored
  // position.
  const change = (work: Promise<unknown>) => void work.catch(showFailure).finally(load.reload);
  // Errors are not caught here. When saveTrigger rejects, the dialog is not closed, the typed text
  // is kept, and the rejection reaches the dialog's own handler.
  const save = async (trigger: TriggerInput) => {
    await api.saveTrigger(workspaceId, trigger);
    setDialog(undefined);
    load.reload();
  };
  // The flipped record is compared by identity, not by id. After a load brings new objects,
  // flipped.trigger no longer equals the listed one, so the override ends without being cleared.
  const cardOf = (trigger: TriggerView) => {
    const { id } = trigger;
    return (
      <TriggerCard
        key={id}
        trigger={flipped?.trigger === trigger ? { ...trigger, enabled: flipped.enabled } : trigger}
        server={server}
        address={addressOf(trigger)}
        secret={revealed?.id === id ? revealed.secret : undefined}
        onToggle={(enabled) => {
          // Set before the request goes out, so the switch moves at once instead of waiting for
          // the save and the reload.
          setFlipped({ trigger, enabled });
          change(api.saveTrigger(workspaceId, { ...trigger, enabled }));
        }}
        onEdit={() => setDialog({ editing: trigger })}
        onRotate={() => change(api.rotateTriggerSecret(workspaceId, id).then((secret) => setRevealed({ id, secret })))}
        onDelete={() => {
          // A new trigger of the same id would show it as its own.
          if (revealed?.id === id) setRevealed(undefined);
          change(api.deleteTrigger(workspaceId, id).then(() => toast.success(t('toast.deletedEntity', { name: id }))));
        }}
      />
    );
  };
  const add = (
    <Button variant="outline" size="sm" onClick={() => setDialog({})}>
      <Plus />
      {t('settings.triggers.add')}
    </Button>
  );
  // The dialog is mounted when it opens and removed when it closes, which gives its form fresh
  // starting values each time.
  return (
    <SettingsPage id="triggers" needs={[load]}>
      <SettingsSection
        title={t('settings.triggers.listening')}
        description={t('settings.triggers.listeningDescription')}
        action={add}
      >
        {triggers.map(cardOf)}
        {triggers.length === 0 && (
          <SettingsCard className="text-muted p-6 text-center">{t('settings.triggers.emptyTitle')}</SettingsCard>
        )}
      </SettingsSection>
      {dialog && (
        <TriggerDialog
          {...dialog}
          isRemote={isRemote}
          takenIds={triggers.map(({ id }) => id)}
          onSave={save}
          onCancel={() => setDialog(undefined)}
        />
      )}
    </SettingsPage>
  );
}
