import { chatTitleFromPrompt, type AirBlock, type AirCanvas, type AirGroup } from '@velto/shared/air/spec';
import type { RefreshTitleResult } from '@velto/shared/protocol/sessions';
import { useEffect, useMemo } from 'react';
import { desktopApi } from '../../../../lib/desktop-api.ts';
import { useAir } from '../../air-context.ts';

export const MAX_TITLE_ATTEMPTS = 3;

interface TitleHost {
  getState: () => { canvas: AirCanvas; outputs: Readonly<Record<string, unknown>> };
  patchGroupHeader: (groupId: string, patch: { name: string; nameAuto: string }) => void;
}

const nameOf = ({ name = '' }: AirGroup) => name.trim();
const isNamedByUser = (group: AirGroup) => nameOf(group) !== '' && nameOf(group) !== group.nameAuto?.trim();

/** Given the user's own words: the session's messages begin with the answers that feed the chat. */
type AskModel = (sessionId: string, words: string[]) => Promise<string | undefined>;

/** Answers what names the chats that the user has not: by their first prompt at once, by the model after an answer. */
export function createChatTitler(host: TitleHost, askModel: AskModel) {
  const attempts = new Map<string, number>();
  const inFlight = new Set<string>();
  const rename = (groupId: string, name: string) => host.patchGroupHeader(groupId, { name, nameAuto: name });

  const requestTitle = async (groupId: string, sessionId: string, words: string[]) => {
    const made = attempts.get(groupId) ?? 0;
    if (inFlight.has(groupId) || made >= MAX_TITLE_ATTEMPTS) return;
    inFlight.add(groupId);
    const title = (await askModel(sessionId, words).catch(() => undefined))?.trim();
    inFlight.delete(groupId);
    attempts.set(groupId, title ? MAX_TITLE_ATTEMPTS : made + 1);
    // The user may have typed a name while the model thought.
    const group = host.getState().canvas.groups?.find(({ id }) => id === groupId);
    if (title && group && !isNamedByUser(group)) rename(groupId, title);
  };

  const nameChat = (group: AirGroup, blocks: AirBlock[]) => {
    const { outputs } = host.getState();
    const isSent = ({ id, status, ranAt }: AirBlock) => status !== 'idle' || ranAt || outputs[id];
    const sent = blocks.filter((block) => isSent(block) && block.prompt.trim());
    const [first] = sent;
    if (!first) return;
    const quickTitle = chatTitleFromPrompt(first.prompt.trim());
    if (!nameOf(group) && quickTitle) rename(group.id, quickTitle);
    // Any other name is the model's: asking again would cost a call for each chat whenever the canvas opens.
    if (nameOf(group) && nameOf(group) !== quickTitle) return;
    const sessionId = [first, ...blocks].find((block) => block.sessionId)?.sessionId;
    const hasAnswered = blocks.some(({ id, status }) => status === 'done' || outputs[id]);
    if (!sessionId || !hasAnswered) return;
    const words = sent.map(({ prompt }) => prompt);
    void requestTitle(group.id, sessionId, words);
  };

  return (): void => {
    const { blocks, groups = [] } = host.getState().canvas;
    const byId = new Map(blocks.map((block) => [block.id, block]));
    for (const group of groups) {
      if (!isNamedByUser(group))
        nameChat(
          group,
          group.blockIds.flatMap((id) => byId.get(id) ?? []),
        );
    }
  };
}

async function askModel(sessionId: string, words: string[]): Promise<string | undefined> {
  const result = await desktopApi().sessionCommand(sessionId, { type: 'refreshTitle', words });
  return (result as RefreshTitleResult | undefined)?.title;
}

/** Names every chat of the open canvas, whether it is on screen or not. */
export function useAirChatTitles(): void {
  const { operations, canvas, outputs } = useAir();
  const nameChats = useMemo(() => createChatTitler(operations, askModel), [operations]);
  useEffect(nameChats, [nameChats, canvas.groups, canvas.blocks, outputs]);
}
