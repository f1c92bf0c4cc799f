/*
 * Asks a titler for chat titles after the first render and whenever the operations or the canvas's
 * groups, blocks or outputs change. The titler gets askModel as its source, which sends the
 * refreshTitle command to a session.
 */
import type { RefreshTitleResult } from '@velto/shared/protocol/sessions';
import { useEffect, useMemo } from 'react';
import { desktopApi } from '../../../../lib/desktop-api.ts';
import { useAir } from '../../air-context.ts';
import { createChatTitler } from './chat-titles.ts';

async function askModel(sessionId: string): Promise<string | undefined> {
  const result = await desktopApi().sessionCommand(sessionId, { type: 'refreshTitle' });
  return (result as RefreshTitleResult | undefined)?.title;
}

/** Names every chat of the open canvas, whether it is on screen or not. */
export function useAirChatTitles(): void {
  const { operations, canvas, outputs } = useAir();
  // Memoised because it is a dependency of the effect: a new function on each render would run the
  // effect on each render.
  const nameChats = useMemo(() => createChatTitler(operations, askModel), [operations]);
  useEffect(nameChats, [nameChats, canvas.groups, canvas.blocks, outputs]);
}
