import type { AirBlock, AirBlockSettings } from '@velto/shared/air/spec';
import { useAtom } from 'jotai';
import { cardKey, nextSettingsAtomFamily } from '../../../atoms/air.ts';
import { useAirActions } from '../air-context.ts';
import { isUnsent } from './node-input.ts';

/**
 * What a chat's next message is sent with, and what changes it. A message that was sent keeps its own: by them the
 * engine finds the connectors that were switched off since.
 */
export function useNextSettings(chatId: string, last: AirBlock) {
  const { updateBlock } = useAirActions();
  const [chosen, setChosen] = useAtom(nextSettingsAtomFamily(cardKey(chatId)));
  const settings: AirBlockSettings = { ...last, ...chosen };
  const choose = (next: AirBlockSettings) =>
    isUnsent(last) ? updateBlock(last.id, next) : setChosen((known) => ({ ...known, ...next }));
  return [settings, choose] as const;
}
