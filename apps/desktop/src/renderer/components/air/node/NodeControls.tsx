/*
 * Makes up the controls at the end of a node's first row: a state mark, a menu and a bin that asks
 * before it acts. The menu mixes two scopes: duplicating, starring and sharing take the whole
 * card, while splitting, reviewing and crystallising act on its last block. Whether the card has a
 * group decides its shape items, the wording of the bin's question and how it is published. Apart
 * from the open state of the confirmation, nothing is kept here; changes go to the air and plane
 * actions.
 */
import { isBusy, isWaiting, type AirBlock, type AirGroup } from '@velto/shared/air/spec';
import { i18n } from '@velto/shared/i18n/instance';
import { compact } from '@velto/shared/utils/compact';
import {
  DropdownMenu,
  IconButton,
  Spinner,
  StyledDropdownMenuContent,
  StyledDropdownMenuItem as Item,
  StyledDropdownMenuSeparator,
} from '@velto/ui';
import { useSetAtom } from 'jotai';
import {
  CloudUpload,
  Copy,
  Eye,
  EyeOff,
  MessageSquare,
  MessageSquarePlus,
  ScanEye,
  Split,
  SquarePlus,
  Star,
  Trash2,
  Ungroup,
  UserRoundPlus,
} from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { airCrystallisingAtom } from '../../../atoms/air.ts';
import { publish, promptNewShare } from '../../chat/sharing/share.ts';
import { Button } from '../../ui/button.tsx';
import { MoreMenuTrigger } from '../../ui/lists/more-menu-trigger.tsx';
import { Popover, PopoverContent, PopoverTrigger } from '../../ui/popover.tsx';
import { toast } from '../../ui/toaster.tsx';
import { useAirActions } from '../air-context.ts';
import { blockIdsOf, isStarred, NEW_CHAT_SIZE, type Card } from '../plane/cards.ts';
import { usePlaneCommands } from '../plane/plane-commands.ts';
import { ConnectMenu } from './ConnectMenu.tsx';
import { CONTROL_MARKS } from './control-marks.ts';

/** Publishes a node as chats are published: a chat's sessions end to end, with its look. */
async function shareNode(blocks: readonly AirBlock[], group?: AirGroup): Promise<void> {
  // Blocks without a session drop out, and repeats are merged in order of first use: s1, none, s1,
  // s2 gives s1, s2.
  const sessionIds = [...new Set(blocks.flatMap(({ sessionId }) => sessionId ?? []))];
  const [first] = sessionIds;
  if (!first) {
    toast.error(i18n.t('air.share.nothingYet'));
    return;
  }
  const options = await promptNewShare(first);
  // Without options from the prompt nothing is published.
  if (!options) return;
  // Only a group has a name and a look of its own. For a lone block all five are undefined.
  const { name, icon, color, cover, coverY } = group ?? {};
  const air = compact({ name, icon, color, cover, coverY });
  // A group hands over all its sessions, the first included. For a lone block the last argument is
  // undefined, and only the first session is named.
  await publish(first, { ...options, mode: 'full', air }, group && sessionIds);
}

interface AirDeleteConfirmProps {
  title: string;
  /**
   * Names both the bin button and the button that confirms, so the two read the same.
   */
  confirmLabel: string;
  onConfirm: () => void;
}

/**
 * The bin only opens the question. Cancelling or closing it leaves everything as it was, and
 * onConfirm runs from the second button alone.
 */
export function AirDeleteConfirm({ title, confirmLabel, onConfirm }: AirDeleteConfirmProps) {
  const { t } = useTranslation();
  const [isOpen, setOpen] = useState(false);
  const confirm = () => {
    // Closed first, since onConfirm may take away the node that this popover belongs to.
    setOpen(false);
    onConfirm();
  };
  return (
    <Popover open={isOpen} onOpenChange={setOpen}>
      <PopoverTrigger>
        <IconButton
          {...CONTROL_MARKS}
          icon={<Trash2 />}
          label={confirmLabel}
          tooltip={false}
          className="hover:text-destructive [&>svg]:size-3.5"
        />
      </PopoverTrigger>
      <PopoverContent align="end" sideOffset={8} aria-label={title} className="w-66">
        <p className="flex items-center gap-2.5 font-medium">
          <Trash2 className="bg-destructive/10 text-destructive-ink size-7 shrink-0 rounded-md p-1.5" />
          {title}
        </p>
        <div className="mt-3 flex flex-wrap justify-end gap-2">
          <Button size="sm" variant="ghost" onClick={() => setOpen(false)}>
            {t('common.cancel')}
          </Button>
          <Button size="sm" variant="destructive" onClick={confirm}>
            {confirmLabel}
          </Button>
        </div>
      </PopoverContent>
    </Popover>
  );
}

function ShapeItems({ card, last }: { card: Card; last: AirBlock }) {
  const { t } = useTranslation();
  const air = useAirActions();
  // A grouped card goes by its group's id, so card.id can be passed on as it is. Muting and
  // turning into a chat are offered only to a card without a group.
  if (card.group) {
    return (
      <Item onClick={() => air.dissolveGroup(card.id)}>
        <Ungroup />
        {t('air.node.dissolve')}
      </Item>
    );
  }
  // Turning into a chat puts the one block into a new group of the usual chat size, and then zooms
  // to the id that comes back.
  return (
    <>
      <Item onClick={() => air.toggleBlock(last.id)}>
        {last.enabled ? <EyeOff /> : <Eye />}
        {t(last.enabled ? 'air.node.mute' : 'air.node.unmute')}
      </Item>
      <Item onClick={() => air.zoomToGroup(air.groupBlocks([last.id], NEW_CHAT_SIZE) ?? '')}>
        <MessageSquare />
        {t('air.node.toChat')}
      </Item>
    </>
  );
}

export function NodeMenuItems({ card }: { card: Card }) {
  const { t } = useTranslation();
  const air = useAirActions();
  const plane = usePlaneCommands();
  // Only puts the block's id into the atom; the menu itself does nothing further with it.
  const crystallise = useSetAtom(airCrystallisingAtom);
  const last = card.blocks.at(-1);
  if (!last) return null;
  // One answer for the whole card: the item sets all its blocks to the opposite, so a partly
  // starred card ends up uniform.
  const starred = isStarred(card.blocks);
  // A prompt of nothing but spaces counts as empty and disables splitting and crystallising. A
  // review needs a finished answer, so it is open only when the last block is done.
  return (
    <>
      <Item onClick={() => plane.continueFrom(card, 'chat')}>
        <MessageSquarePlus />
        {t('air.node.nextChat')}
      </Item>
      <Item onClick={() => plane.continueFrom(card, 'block')}>
        <SquarePlus />
        {t('air.node.nextBlock')}
      </Item>
      <ConnectMenu card={card} />
      <Item disabled={!last.prompt.trim()} onClick={() => plane.splitRequest(last.id)}>
        <Split />
        {t('air.node.fanOut')}
      </Item>
      <Item disabled={last.status !== 'done'} onClick={() => plane.reviewAnswer(last.id)}>
        <ScanEye />
        {t('air.node.critique')}
      </Item>
      <StyledDropdownMenuSeparator />
      <Item onClick={() => plane.duplicateCards([card])}>
        <Copy />
        {t('air.node.duplicate')}
      </Item>
      <Item onClick={() => air.starBlocks(blockIdsOf([card]), !starred)}>
        <Star />
        {t(starred ? 'air.node.unstar' : 'air.node.star')}
      </Item>
      <ShapeItems card={card} last={last} />
      <Item disabled={!last.prompt.trim()} onClick={() => crystallise(last.id)}>
        <UserRoundPlus />
        {t('air.node.crystallise')}
      </Item>
      <Item onClick={() => void shareNode(card.blocks, card.group)}>
        <CloudUpload />
        {t('air.share.action')}
      </Item>
    </>
  );
}

/** The end of a node's first row: its state, its menu and its bin. */
export function NodeControls({ card }: { card: Card }) {
  const { t } = useTranslation();
  const plane = usePlaneCommands();
  // One waiting block is enough, and it outranks the busy ones: the badge takes the spinner's
  // place, so a run that is held up by the user does not look like one that is getting on.
  const needsUser = card.blocks.some(({ status }) => isWaiting(status));
  return (
    <div className="flex shrink-0 items-center gap-0.5">
      {needsUser && (
        <span role="status" className="bg-info/15 text-info-ink mr-1 rounded-full px-2 py-0.5 text-xs font-medium">
          {t('air.node.needsYou')}
        </span>
      )}
      {!needsUser && card.blocks.some(({ status }) => isBusy(status)) && <Spinner className="text-accent mx-1.5" />}
      {isStarred(card.blocks) && <Star className="text-info mx-1 size-3.5 fill-current" />}
      <DropdownMenu>
        <MoreMenuTrigger {...CONTROL_MARKS} tooltip={false} />
        <StyledDropdownMenuContent align="end">
          <NodeMenuItems card={card} />
        </StyledDropdownMenuContent>
      </DropdownMenu>
      <AirDeleteConfirm
        title={t(card.group ? 'air.node.binChatQuestion' : 'air.node.binBlockQuestion')}
        confirmLabel={t('air.node.bin')}
        onConfirm={() => plane.binCards([card])}
      />
    </div>
  );
}
