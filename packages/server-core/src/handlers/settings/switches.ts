/*
 * Registers a getter and a setter for each served switch, straight from the shared table, so that
 * a new switch needs no handler of its own here. Channels that other groups serve are left out.
 */
import { invalidateAllSessionToolsCaches } from '@velto/shared/agent/session-callback-registry';
import { readSwitch, writeSwitch } from '@velto/shared/config/settings';
import { RPC_CHANNELS as C } from '@velto/shared/protocol/channels';
import type { RequestChannel } from '@velto/shared/protocol/contract/index';
import { SERVED_SWITCHES, SWITCHES } from '@velto/shared/protocol/switches';
import type { RpcServer } from '../../transport/types.ts';

/** Switches that are served by the groups in which a change acts at once. */
const ELSEWHERE: readonly RequestChannel[] = [
  C.notification.GET_ENABLED,
  C.notification.SET_ENABLED,
  C.theme.GET_COLOR_THEME,
  C.theme.SET_COLOR_THEME,
  C.power.SET_KEEP_AWAKE,
];
const isHere = (channel: RequestChannel): boolean => !ELSEWHERE.includes(channel);

/**
 * Filtered by the same test as the registration below, so the list names just the channels that
 * get a handler.
 */
export const SWITCH_CHANNELS = SERVED_SWITCHES.flatMap((key) => [SWITCHES[key].get, SWITCHES[key].set]).filter(isHere);

export function registerSwitchHandlers(server: RpcServer): void {
  for (const key of SERVED_SWITCHES) {
    const { get, set } = SWITCHES[key];
    if (isHere(get)) server.handle(get, () => readSwitch(key));
    // Getter and setter are judged apart: a switch may be read here though its setter is served
    // elsewhere.
    if (!isHere(set)) continue;
    server.handle(set, (_context, value) => {
      writeSwitch(key, value);
      // The sessions' tools were built with or without the browser.
      if (key === 'browserToolEnabled') invalidateAllSessionToolsCaches();
    });
  }
}
