/*
 * Renders the Telegram bindings in two groups, told apart by whether a binding has a threadId:
 * those without one come first, those with one sit in the folding row of the supergroup. Whether a
 * supergroup is paired decides what follows the direct chats, either a row whose button opens the
 * pairing dialog or the section with the topics and a disconnect button. The data comes in as
 * props and the one state kept here is whether the dialog is open. Pairing and disconnecting both
 * end in onChanged, which tells the parent that what it passed down may be out of date.
 */
import type { MessagingBinding, WorkspaceSupergroup } from '@velto/shared/protocol/messaging';
import { MessagesSquare, Plus } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { attempt } from '../../../components/messaging/attempt.ts';
import { CardNote, CardRow, CardSeparator, FoldingRow, SubRowIcon } from '../../../components/messaging/card-rows.tsx';
import { TelegramSupergroupPairingDialog } from '../../../components/messaging/pairing/TelegramSupergroupPairingDialog.tsx';
import { Button } from '../../../components/ui/button.tsx';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { BindingRow, DisconnectButton } from './BindingRow.tsx';
import type { TelegramState } from './use-messaging-state.ts';

interface BodyProps extends TelegramState {
  bindings: MessagingBinding[];
  onChanged: () => void;
}

function UnpairedSupergroupRow({ onPair }: { onPair: () => void }) {
  const { t } = useTranslation();
  return (
    <CardRow
      icon={<SubRowIcon icon={MessagesSquare} />}
      title={t('settings.messaging.telegram.supergroup.label')}
      subtitle={t('settings.messaging.telegram.supergroup.notConfigured')}
    >
      <Button variant="outline" size="sm" onClick={onPair}>
        <Plus />
        {t('settings.messaging.telegram.supergroup.pair')}
      </Button>
    </CardRow>
  );
}

/**
 * The intersection narrows supergroup to one that exists, so its title and chatId are read without
 * a check. The caller has to test for it first and pass it explicitly after the spread.
 */
function PairedSupergroupSection(props: BodyProps & { supergroup: WorkspaceSupergroup }) {
  const { supergroup, bindings, owners, accessMode, onChanged } = props;
  const { t } = useTranslation();
  // Compared with undefined and not by truthiness, so that a threadId of 0 would still count as a
  // topic. The direct chats are picked by the exact opposite test, which puts each binding in one
  // group and never in both.
  const topics = bindings.filter(({ threadId }) => threadId !== undefined);
  const count = topics.length;
  const subtitle =
    count > 0
      ? t('settings.messaging.telegram.supergroup.topicsBound', { count })
      : t('settings.messaging.telegram.supergroup.autoTopicNote');
  return (
    <FoldingRow
      startsOpen={count > 0}
      icon={<SubRowIcon icon={MessagesSquare} />}
      title={`${supergroup.title} (${supergroup.chatId})`}
      subtitle={subtitle}
    >
      {count === 0 && <CardNote>{t('settings.messaging.telegram.supergroup.noTopicsHint')}</CardNote>}
      {topics.map((binding) => (
        <BindingRow key={binding.id} binding={binding} owners={owners} isBotOpen={accessMode === 'open'} />
      ))}
      <CardSeparator />
      <div className="py-2 pl-[38px]">
        <DisconnectButton onClick={() => void attempt(desktopApi().unbindMessagingSupergroup()).then(onChanged)} />
      </div>
    </FoldingRow>
  );
}

/** The direct chats, then the supergroup with its topics. */
export function TelegramBindingsBody(props: BodyProps) {
  const { bindings, owners, accessMode, supergroup, onChanged } = props;
  const [isPairing, setPairing] = useState(false);
  const direct = bindings.filter(({ threadId }) => threadId === undefined);
  // Runs whenever the dialog closes. The dialog reports nothing but its closing, so onChanged is
  // called whether or not a supergroup was paired.
  const endPairing = () => {
    setPairing(false);
    onChanged();
  };
  return (
    <>
      {direct.map((binding) => (
        <BindingRow key={binding.id} binding={binding} owners={owners} isBotOpen={accessMode === 'open'} />
      ))}
      <CardSeparator />
      {supergroup ? (
        <PairedSupergroupSection {...props} supergroup={supergroup} />
      ) : (
        <UnpairedSupergroupRow onPair={() => setPairing(true)} />
      )}
      {isPairing && <TelegramSupergroupPairingDialog onClose={endPairing} />}
    </>
  );
}
