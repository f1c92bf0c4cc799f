/*
 * Draws the card of one messaging platform: its status line, its connect button and menu, its
 * bound chats and its connection dialog. The page passes in the state, and the card itself
 * remembers only which dialog is open. Commands from the menu and from the Telegram section share
 * one helper, which sends the call and then has the page read the state again. Telegram gets its
 * own body with access controls while connected; the other platforms get a plain list.
 */
import { translateEngineText } from '@velto/shared/i18n/engine-text';
import type {
  MessagingBinding,
  MessagingPlatformAccessMode,
  MessagingPlatformRuntimeInfo,
} from '@velto/shared/protocol/messaging';
import { DropdownMenu, StyledDropdownMenuContent, StyledDropdownMenuSeparator } from '@velto/ui';
import type { TFunction } from 'i18next';
import { Lock, LockOpen, Plus, PowerOff, Settings2, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { MessagingPlatformIcon, PLATFORMS } from '../../../components/entities/platforms/MessagingPlatformIcon.tsx';
import { TelegramAccessSection } from '../../../components/messaging/access/TelegramAccessSection.tsx';
import { attempt } from '../../../components/messaging/attempt.ts';
import { CardRow } from '../../../components/messaging/card-rows.tsx';
import { BotConnectDialog } from '../../../components/messaging/connect/BotConnectDialog.tsx';
import { WhatsAppConnectDialog } from '../../../components/messaging/connect/WhatsAppConnectDialog.tsx';
import { SettingsCard } from '../../../components/settings/index.ts';
import { Button } from '../../../components/ui/button.tsx';
import { MoreMenuTrigger } from '../../../components/ui/lists/more-menu-trigger.tsx';
import { MenuEntry } from '../../../components/ui/menu-entry.tsx';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { BindingRow } from './BindingRow.tsx';
import { TelegramBindingsBody } from './TelegramBindingsBody.tsx';
import type { TelegramState } from './use-messaging-state.ts';

interface PlatformCardProps {
  runtime: MessagingPlatformRuntimeInfo;
  bindings: MessagingBinding[];
  /**
   * Every card receives it, but only the Telegram card shows anything that depends on it.
   */
  telegram: TelegramState;
  /**
   * Called after a command, so that the page can fetch what the command changed.
   */
  onChanged: () => void;
}

/**
 * The checks run from best to worst, so a lastError left over from before is not shown while the
 * platform is connected.
 */
function buildDescription(runtime: MessagingPlatformRuntimeInfo, t: TFunction): string {
  const { platform, connected, identity, state, lastError, said } = runtime;
  if (connected && identity && platform === 'whatsapp') return t('dialog.whatsapp.connectedAs', { name: identity });
  if (connected && identity && platform === 'telegram') {
    return t('settings.messaging.telegram.validBot', { username: identity });
  }
  // Also reached by WhatsApp and Telegram when they are connected but no identity is known.
  if (connected) return t('settings.messaging.connected');
  const reason = lastError && translateEngineText(lastError, said);
  // A reason may accompany a connection attempt, and is then added after the starting text;
  // without one the filter leaves no trailing space.
  if (state === 'connecting') return [t('dialog.whatsapp.starting'), reason].filter(Boolean).join(' ');
  // An error without a reason reads as not connected. So does any other state, even if it carries
  // a lastError.
  return state === 'error' && reason ? reason : t('settings.messaging.notConnected');
}

/**
 * Binds the platform's commands to this card. Both the menu and the body call this hook; it holds
 * no state, so the two copies can't drift apart.
 */
function useCommands({ runtime: { platform }, onChanged }: PlatformCardProps) {
  const { t } = useTranslation();
  // onChanged waits for the attempt to resolve. Reloading sooner could fetch the state from before
  // the command.
  const run = (call: Promise<unknown>, successText?: string) => void attempt(call, successText).then(onChanged);
  const disconnected = t('settings.messaging.disconnected');
  return {
    disconnect: () => run(desktopApi().disconnectMessagingPlatform(platform), disconnected),
    forget: () => run(desktopApi().forgetMessagingPlatform(platform), disconnected),
    // Only locking down has a success text; opening access passes undefined in its place.
    setAccessMode: (mode: MessagingPlatformAccessMode) =>
      run(
        desktopApi().setMessagingPlatformAccessMode(platform, mode),
        mode === 'owner-only' ? t('toast.messagingTelegramLockedDown') : undefined,
      ),
  };
}

function CardMenu(props: PlatformCardProps & { onReconfigure: () => void }) {
  const { t } = useTranslation();
  const { platform } = props.runtime;
  const { disconnect, forget, setAccessMode } = useCommands(props);
  // Any mode but 'open' counts as locked. The menu entry offers the opposite of the present mode:
  // 'open' leads to 'owner-only', and everything else leads to 'open'.
  const isOpen = props.telegram.accessMode === 'open';
  // The first entry only opens the dialog through the callback, under another label for WhatsApp.
  // The access entry exists for Telegram alone.
  return (
    <DropdownMenu>
      <MoreMenuTrigger />
      <StyledDropdownMenuContent align="end">
        <MenuEntry
          icon={Settings2}
          label={t(platform === 'whatsapp' ? 'settings.messaging.reconnect' : 'settings.messaging.reconfigure')}
          onClick={props.onReconfigure}
        />
        {platform === 'telegram' && (
          <MenuEntry
            icon={isOpen ? Lock : LockOpen}
            label={t(
              isOpen ? 'settings.messaging.telegram.access.banner.lockDown' : 'settings.messaging.telegram.unlock',
            )}
            onClick={() => setAccessMode(isOpen ? 'owner-only' : 'open')}
          />
        )}
        <StyledDropdownMenuSeparator />
        <MenuEntry icon={PowerOff} label={t('common.disconnect')} onClick={disconnect} />
        <MenuEntry icon={Trash2} variant="destructive" label={t('settings.messaging.forget')} onClick={forget} />
      </StyledDropdownMenuContent>
    </DropdownMenu>
  );
}

function CardBody(props: PlatformCardProps) {
  const { runtime, bindings, telegram, onChanged } = props;
  const { setAccessMode } = useCommands(props);
  // Chats stay listed without a connection: they come alive again with the next one.
  if (runtime.platform !== 'telegram' || !runtime.connected) {
    // No owners are passed, so these rows offer no access control, and a Telegram chat loses it
    // while the bot is disconnected.
    return bindings.map((binding) => <BindingRow key={binding.id} binding={binding} />);
  }
  // One open chat is enough to set hasOpenBinding, whatever the mode of the platform. Locking down
  // from here runs the same command as the menu entry.
  return (
    <>
      <TelegramAccessSection
        {...telegram}
        hasOpenBinding={bindings.some(({ accessMode }) => accessMode === 'open')}
        onLockDown={() => setAccessMode('owner-only')}
        onChanged={onChanged}
      />
      <TelegramBindingsBody {...telegram} bindings={bindings} onChanged={onChanged} />
    </>
  );
}

export function PlatformCard(props: PlatformCardProps) {
  const { t } = useTranslation();
  // The two flags are separate: a bot that is configured but not connected gets both the connect
  // button and the menu.
  const { platform, connected, configured } = props.runtime;
  const { name, via } = PLATFORMS[platform];
  // Undefined means that no dialog is open. The difference between the two values reaches only
  // BotConnectDialog; the WhatsApp dialog opens the same way for both.
  const [dialog, setDialog] = useState<'connect' | 'reconfigure'>();
  const close = () => setDialog(undefined);
  // A dialog is mounted only while it is open, so closing it discards its state and the next one
  // starts anew.
  return (
    <div role="group" aria-label={name}>
      <SettingsCard divided={false}>
        <CardRow
          className="flex-nowrap py-3.5 *:last:shrink-0"
          icon={<MessagingPlatformIcon platform={platform} size={22} />}
          title={name}
          subtitle={`${via} · ${buildDescription(props.runtime, t)}`}
        >
          {!connected && (
            <Button variant="outline" size="sm" onClick={() => setDialog('connect')}>
              <Plus />
              {t('settings.messaging.connect')}
            </Button>
          )}
          {/* Also for a bot that fails, or its token could never be removed. */}
          {(connected || configured) && <CardMenu {...props} onReconfigure={() => setDialog('reconfigure')} />}
        </CardRow>
        <CardBody {...props} />
      </SettingsCard>
      {dialog && platform === 'whatsapp' && <WhatsAppConnectDialog onClose={close} />}
      {dialog && platform !== 'whatsapp' && (
        <BotConnectDialog platform={platform} reconfigure={dialog === 'reconfigure'} onClose={close} />
      )}
    </div>
  );
}
