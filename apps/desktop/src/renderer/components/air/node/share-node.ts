/*
 * Collects the sessions behind a node's blocks, asks for the share options and publishes; a block
 * card goes out with its first session alone.
 */
import type { AirBlock, AirGroup } from '@velto/shared/air/spec';
import { compact } from '@velto/shared/utils/compact';
import { i18n } from '@velto/shared/i18n/instance';
import { publish } from '../../chat/sharing/share.ts';
import { promptShare } from '../../ui/share-dialog.tsx';
import { toast } from '../../ui/toaster.tsx';

/** Publishes a node as chats are published: a chat's sessions end to end, with its look. */
export async function shareNode(blocks: readonly AirBlock[], group?: AirGroup): Promise<void> {
  // Blocks may share a session. The set keeps each once, in the order of the conversation.
  const sessionIds = [...new Set(blocks.flatMap(({ sessionId }) => sessionId ?? []))];
  const [first] = sessionIds;
  if (!first) {
    toast.error(i18n.t('air.share.nothingYet'));
    return;
  }
  // Nothing is published if the dialog gives no options.
  const options = await promptShare();
  if (!options) return;
  const { name, icon, color, cover, coverY } = group ?? {};
  const air = compact({ name, icon, color, cover, coverY });
  await publish(first, { ...options, mode: 'full', air }, group && sessionIds);
}
