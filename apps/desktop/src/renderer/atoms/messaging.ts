import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import type { MessagingBinding, PlatformId } from '@velto/shared/protocol/messaging';
import { atom } from 'jotai';
import { desktopApi } from '../lib/desktop-api.ts';
import { entityListFamily } from './entities/entity-list.ts';
import { windowWorkspaceIdAtom } from './sessions/sessions.ts';

/** A remote server may run without the gateway. */
export const hasMessaging = (): boolean => desktopApi().isChannelAvailable(RPC_CHANNELS.messaging.GET_BINDINGS);

const bindingLists = entityListFamily<MessagingBinding>({
  name: 'chat bindings',
  load: async () => (hasMessaging() ? desktopApi().getMessagingBindings() : []),
  listen: (onChange) => desktopApi().onMessagingBindingChanged((id) => onChange(id)),
});

/** The workspace's enabled bindings, loaded and followed while anything shows them. */
export const messagingBindingsAtom = atom((get) =>
  get(bindingLists(get(windowWorkspaceIdAtom))).items.filter(({ enabled }) => enabled),
);

export const messagingBindingsBySessionAtom = atom((get) =>
  Map.groupBy(get(messagingBindingsAtom), ({ sessionId }) => sessionId),
);

export type MessagingDialogState =
  | { kind: 'pairing'; platform: PlatformId; sessionId: string }
  | { kind: 'wa_connect'; continueToPairingSessionId: string };

/** Stands outside the session's menu, which is gone by the time the dialog shows. */
export const messagingDialogAtom = atom<MessagingDialogState | null>(null);
