/*
 * Lets the user choose who may write in one bound chat: whoever the workspace allows, a list of
 * its own, or everybody. The trigger shows the mode in force, the rows inside set the stored one,
 * and the checkboxes appear while the chat has its own list. Nothing is kept here: each choice
 * goes out through onChange, and the popover shows it once the access prop changes.
 */
import type {
  BindingAccess,
  MessagingBinding,
  MessagingBindingAccessMode as Mode,
  MessagingPlatformOwnerInfo,
} from '@velto/shared/protocol/messaging';
import { Check, ChevronDown, Globe, Lock, ShieldCheck } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { toggled } from '../../../lib/toggled.ts';
import { Button } from '../../ui/button.tsx';
import { Popover, PopoverContent, PopoverTrigger } from '../../ui/popover.tsx';
import { labelOf } from './people.ts';

interface BindingAllowListPopoverProps {
  access: Pick<MessagingBinding, 'allowedSenderIds'> & Pick<BindingAccess, 'mode'>;
  workspaceOwners: MessagingPlatformOwnerInfo[];
  /** Whatever follows the workspace's setting then is open, too. */
  isBotOpen?: boolean;
  onChange: (access: BindingAccess) => void;
}

/**
 * The key is the part of the translation path that differs by mode. Because of satisfies, a mode
 * added to the protocol type won't compile until it has an entry here.
 */
const MODES = {
  inherit: { Icon: ShieldCheck, key: 'inherit' },
  'allow-list': { Icon: Lock, key: 'allowList' },
  open: { Icon: Globe, key: 'open' },
} satisfies Record<Mode, unknown>;

const ROW = 'hover:bg-fill-2 flex w-full gap-2.5 rounded-md px-2 py-1.5 text-left';

function ModeRow({ mode, access, workspaceOwners, onChange }: BindingAllowListPopoverProps & { mode: Mode }) {
  const { t } = useTranslation();
  const { Icon, key } = MODES[mode];
  const listed = access.allowedSenderIds;
  // Switching to a list must not start by shutting everybody out, so an empty one is filled with
  // the workspace's owners. With owners A and B, a stored list of C stays C, while an empty one
  // becomes A and B; with no owners either, it stays empty.
  const allowedSenderIds = listed.length > 0 ? listed : workspaceOwners.map(({ userId }) => userId);
  // The other two modes are sent without a list.
  const choose = () => onChange(mode === 'allow-list' ? { mode, allowedSenderIds } : { mode });
  return (
    <button type="button" className={ROW} aria-pressed={access.mode === mode} onClick={choose}>
      <Icon className="text-muted mt-0.5 size-4 shrink-0" />
      <span className="flex-1">
        {t(`settings.messaging.telegram.access.bindingPopover.mode.${key}.label`)}
        <span className="text-muted block text-sm">
          {t(`settings.messaging.telegram.access.bindingPopover.mode.${key}.description`)}
        </span>
      </span>
      {access.mode === mode && <Check className="mt-0.5 size-4 shrink-0" />}
    </button>
  );
}

/** Senders who were let into this one chat have no row, and stay in the list through every toggle. */
function OwnerToggles({ access: { allowedSenderIds: ids }, workspaceOwners, onChange }: BindingAllowListPopoverProps) {
  const { t } = useTranslation();
  // The list that the toggle started from goes along as basedOn, so the receiver can tell what
  // this change was made against.
  const toggle = (id: string) => onChange({ mode: 'allow-list', allowedSenderIds: toggled(ids, id), basedOn: ids });
  return (
    <div className="border-line mt-1 border-t pt-1">
      <p className="text-muted px-2 py-1 text-sm font-medium">
        {t('settings.messaging.telegram.access.allowedUsersTitle')}
      </p>
      {workspaceOwners.length === 0 && (
        <p className="text-muted px-2 pb-1 text-sm">
          {t('settings.messaging.telegram.access.bindingPopover.noKnownUsers')}
        </p>
      )}
      {workspaceOwners.map((owner) => (
        <label key={owner.userId} className={`${ROW} items-center`}>
          <input
            type="checkbox"
            className="accent-foreground size-4 shrink-0"
            checked={ids.includes(owner.userId)}
            onChange={() => toggle(owner.userId)}
          />
          <span className="truncate">{labelOf(owner)}</span>
          {owner.username && <span className="text-muted truncate text-sm">@{owner.username}</span>}
        </label>
      ))}
    </div>
  );
}

/** Who may write in one bound chat. */
export function BindingAllowListPopover(props: BindingAllowListPopoverProps) {
  const { t } = useTranslation();
  const { mode, allowedSenderIds } = props.access;
  const title = t('settings.messaging.telegram.access.bindingPopover.title');
  // The label tells what applies, not what is stored: a chat that follows an open bot reads as
  // open, while the row marked inside is still the inherited one.
  const inForce = mode === 'inherit' && props.isBotOpen ? 'open' : mode;
  // A chat that inherits counts the workspace's owners, any other its own list. With 3 owners and
  // 1 listed sender, the trigger shows 3 when inheriting and 1 with a list; an open chat shows no
  // number.
  const count = mode === 'inherit' ? props.workspaceOwners.length : allowedSenderIds.length;
  return (
    <Popover>
      <PopoverTrigger>
        <Button variant="ghost" size="sm" className="gap-1 px-2">
          {t(`settings.messaging.telegram.access.bindingPopover.mode.${MODES[inForce].key}.label`)}
          {inForce !== 'open' && ` (${count})`}
          <ChevronDown />
        </Button>
      </PopoverTrigger>
      <PopoverContent aria-label={title} align="end" className="w-80 p-1.5">
        <p className="text-muted px-2 py-1 text-sm font-medium">{title}</p>
        <ModeRow {...props} mode="inherit" />
        <ModeRow {...props} mode="allow-list" />
        <ModeRow {...props} mode="open" />
        {mode === 'allow-list' && <OwnerToggles {...props} />}
      </PopoverContent>
    </Popover>
  );
}
