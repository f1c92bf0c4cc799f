/*
 * Draws one trigger as a card with its status, a switch, a menu and, where they apply, a warning,
 * the last error and a fresh secret. The card keeps no state: the switch and most menu entries
 * call back to the parent, which passes down the changed record. Copying is handled here, as is
 * the jump to the server settings when a webhook has no address. What the status line says depends
 * on the transport, since a webhook waits for deliveries while the others hold a connection state.
 */
import { translateEngineText } from '@velto/shared/i18n/engine-text';
import type { SubscriptionState, TriggerView } from '@velto/shared/protocol/automations';
import { cn, DropdownMenu, StyledDropdownMenuContent, StyledDropdownMenuSeparator } from '@velto/ui';
import { Antenna, Copy, Globe, KeyRound, Pencil, Timer, Trash2 } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { navigate, routes } from '../../../lib/navigate.ts';
import { SettingsCard } from '../../settings/SettingsCard.tsx';
import { Button } from '../../ui/button.tsx';
import { Badge } from '../../ui/display/badge.tsx';
import { MoreMenuTrigger } from '../../ui/lists/more-menu-trigger.tsx';
import { MenuEntry } from '../../ui/menu-entry.tsx';
import { showFailure } from '../../ui/show-failure.ts';
import { Switch } from '../../ui/switch.tsx';
import { toast } from '../../ui/toaster.tsx';
import { findDeliveryProblem, isLocalOnly, type ListeningServer } from './webhook-address.ts';

const TRANSPORT_ICON = { webhook: Globe, subscription: Antenna, poll: Timer };
/**
 * Typed as a full Record, so a new subscription state fails to compile until it has a colour.
 */
const STATE_TONE: Record<SubscriptionState, string> = {
  connected: 'bg-success',
  connecting: 'bg-info',
  reconnect_required: 'bg-info',
  error: 'bg-destructive',
  disconnected: 'bg-faint',
};

interface TriggerCardProps {
  trigger: TriggerView;
  /**
   * For a webhook this is where deliveries go, and without it the status line offers a link to the
   * server settings. For other transports it just feeds the copy entry of the menu.
   */
  address?: string;
  /**
   * Decides whether a webhook is described as reachable from this machine alone, and which
   * delivery problem is shown.
   */
  server?: ListeningServer;
  /** Only right after it was made. */
  secret?: string;
  /**
   * Gets the wanted value. The switch is drawn from trigger.enabled, so it moves when the parent
   * passes a changed record.
   */
  onToggle: (enabled: boolean) => void;
  onEdit: () => void;
  onRotate: () => void;
  onDelete: () => void;
}

/**
 * A trigger without a reported state counts as disconnected and gets the faint dot. The default
 * also keeps the lookup of colour and translation key from running on undefined.
 */
function StatusLine({ trigger: { transport, state = 'disconnected' }, address, server }: TriggerCardProps) {
  const { t } = useTranslation();
  // Settled first, because the checks below about address and server make sense for webhooks
  // alone.
  if (transport !== 'webhook') {
    return (
      <>
        <span className={cn('mr-1.5 inline-block size-2 rounded-full', STATE_TONE[state])} />
        {t(`settings.triggers.state.${state}`)}
      </>
    );
  }
  if (!address) {
    return (
      <Button variant="link" size="sm" className="px-0" onClick={() => navigate(routes.view.settings('server'))}>
        {t('settings.triggers.needsServerMode')}
      </Button>
    );
  }
  return (
    <>
      <code className="block break-all">{address}</code>
      {t(isLocalOnly(server) ? 'settings.triggers.thisMachineOnly' : 'settings.triggers.reachableIfForwarded')}
    </>
  );
}

export function TriggerCard(props: TriggerCardProps) {
  const { t } = useTranslation();
  const { trigger, address, server, secret } = props;
  const { transport, enabled, hasSecret, lastError, said } = trigger;
  // An empty name falls back to the id as well, so the heading and the label of the switch are not
  // left blank by it.
  const title = trigger.name || trigger.id;
  const Icon = TRANSPORT_ICON[transport];
  // A translation key or undefined. It is worked out on each render, so it follows the switch: a
  // disabled trigger has no problem to report.
  const problem = findDeliveryProblem(trigger, server);
  // A refused clipboard write goes to showFailure as the second argument of then, so callers can
  // drop the promise without leaving that refusal unhandled.
  const copy = (text: string) =>
    navigator.clipboard.writeText(text).then(() => toast.success(t('common.copied')), showFailure);
  // The last error is left out for webhooks, even if the record carries one. The secret block
  // appears just while the parent passes a secret, and its text can be selected by hand if copying
  // is refused.
  return (
    <SettingsCard divided={false} className="flex flex-col gap-2 px-4 py-3">
      <div className="flex items-center gap-3">
        <Icon className="text-muted size-4 shrink-0" />
        <div className="min-w-0 flex-1">
          <p className="flex items-center gap-2 font-medium">
            <span className="truncate">{title}</span>
            <Badge variant="secondary">{t(`settings.triggers.${transport}`)}</Badge>
          </p>
          <p className="text-muted text-sm">
            <StatusLine {...props} />
          </p>
        </div>
        <Switch aria-label={title} checked={enabled} onCheckedChange={(on) => props.onToggle(on)} />
        <DropdownMenu>
          <MoreMenuTrigger />
          <StyledDropdownMenuContent align="end">
            <MenuEntry icon={Pencil} label={t('common.edit')} onClick={props.onEdit} />
            <MenuEntry
              icon={Copy}
              label={t('settings.triggers.copyUrl')}
              onClick={address ? () => copy(address) : undefined}
            />
            <MenuEntry
              icon={KeyRound}
              label={t(hasSecret ? 'settings.triggers.rotateSecret' : 'settings.triggers.createSecret')}
              onClick={props.onRotate}
            />
            <StyledDropdownMenuSeparator />
            <MenuEntry icon={Trash2} label={t('common.delete')} variant="destructive" onClick={props.onDelete} />
          </StyledDropdownMenuContent>
        </DropdownMenu>
      </div>
      {problem && <p className="text-info-ink text-sm">{t(problem)}</p>}
      {transport !== 'webhook' && lastError && (
        <p className="text-destructive-ink text-sm wrap-anywhere">{translateEngineText(lastError, said)}</p>
      )}
      {secret && (
        <div className="bg-fill-1 grid grid-cols-[1fr_auto] items-center gap-2 rounded-md p-3 text-sm">
          <p className="col-span-2">{t('settings.triggers.secretShownOnce')}</p>
          <code className="truncate select-all">{secret}</code>
          <Button variant="outline" size="sm" onClick={() => void copy(secret)}>
            <Copy />
            {t('common.copy')}
          </Button>
        </div>
      )}
    </SettingsCard>
  );
}
