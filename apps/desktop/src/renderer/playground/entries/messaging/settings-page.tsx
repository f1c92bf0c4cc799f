/*
 * Registers three previews of the messaging settings page, all of which render the same real
 * component and differ only in the mock state placed beneath it. Control values arrive as props, a
 * preview's own function turns them into a partial mock state, and an effect writes that into the
 * shared playground messaging mock. The page itself receives no props, so the mock is the only
 * channel between the controls and what is drawn.
 */
import type { MessagingBindingAccessMode } from '@velto/shared/protocol/messaging';
import { useLayoutEffect } from 'react';
import { MessagingSettingsPage } from '../../../pages/settings/messaging/MessagingSettingsPage.tsx';
import { playgroundMessaging, type MessagingMockState } from '../../mock/index.ts';
import { entry } from '../../registry/entry.ts';
import {
  PRIMARY_OWNER,
  SAMPLE_PENDING,
  SAMPLE_SUPERGROUP,
  sampleBinding,
  sampleTopics,
} from '../../samples/messaging.ts';

const BOT = 'playground_bot';
/**
 * Spread first in the previews that use it, so that a key named after it would win.
 */
const LOCKED_DOWN: Partial<MessagingMockState> = { accessMode: 'owner-only', owners: [PRIMARY_OWNER] };
const ACCESS_MODES = ['inherit', 'allow-list', 'open'] as const;

/** The real page, over the state that the controls describe. What is clicked stays until a control changes. */
function pageOver<Props extends object>(stateOf: (props: Props) => Partial<MessagingMockState>) {
  // Called at module level, once for each preview, so every Preview keeps one identity. Calling
  // pageOver during a render would make a new component type each time, and React would remount
  // the page.
  return function Preview(props: Props) {
    // The string compares props by content: a new props object with equal values gives the same
    // string, so the effect doesn't run again and clicks are kept. Props must therefore survive
    // JSON; functions and undefined values would be lost.
    const controls = JSON.stringify(props);
    // A layout effect runs before the browser paints, so the new state is in place early. Parsing
    // the string, not closing over props, leaves `controls` as the only dependency, and `void`
    // keeps the result of `set` from being taken for a cleanup function.
    useLayoutEffect(() => void playgroundMessaging().set(stateOf(JSON.parse(controls))), [controls]);
    return <MessagingSettingsPage />;
  };
}

/**
 * The word chosen for `bindings` becomes the end of the slice: 'one' gives slice(0, 1), which
 * leaves only sampleBinding(0), while 'many' keeps all three and so includes the WhatsApp one.
 */
const MessagingSettingsPagePreview = pageOver(
  (props: { telegramConnected: boolean; whatsappConnected: boolean; bindings: 'none' | 'one' | 'many' }) => ({
    ...LOCKED_DOWN,
    connected: {
      telegram: props.telegramConnected ? BOT : undefined,
      whatsapp: props.whatsappConnected ? 'Ada' : undefined,
    },
    bindings: [
      sampleBinding(0),
      sampleBinding(1, { platform: 'whatsapp', channelName: 'Standup bot' }),
      sampleBinding(2, { channelName: 'Team inbox' }),
    ].slice(0, { none: 0, one: 1, many: 3 }[props.bindings]),
  }),
);

interface AllowListPreviewProps {
  accessMode: 'open' | 'owner-only-empty' | 'owner-only-with-owner';
  pending: 'none' | 'one' | 'three';
  dmBindingAccess: MessagingBindingAccessMode;
  topicBindingAccess: MessagingBindingAccessMode;
}

/**
 * Only 'allow-list' carries sender ids. 'open' gives { accessMode: 'open', allowedSenderIds: [] },
 * and 'inherit' has an empty list too.
 */
const accessOf = (accessMode: MessagingBindingAccessMode) => ({
  accessMode,
  allowedSenderIds: accessMode === 'allow-list' ? [PRIMARY_OWNER.userId] : [],
});

/**
 * The three choices of `accessMode` fold into two mock fields. 'owner-only-empty' becomes mode
 * 'owner-only' with no owners, 'owner-only-with-owner' adds PRIMARY_OWNER, and 'open' has no
 * owners either. Both fields are set here, so LOCKED_DOWN isn't needed.
 */
const AllowListPreview = pageOver((props: AllowListPreviewProps) => ({
  connected: { telegram: BOT },
  accessMode: props.accessMode === 'open' ? 'open' : 'owner-only',
  owners: props.accessMode === 'owner-only-with-owner' ? [PRIMARY_OWNER] : [],
  pending: SAMPLE_PENDING.slice(0, { none: 0, one: 1, three: 3 }[props.pending]),
  supergroup: SAMPLE_SUPERGROUP,
  bindings: [
    sampleBinding(0, accessOf(props.dmBindingAccess)),
    sampleBinding(1, { ...accessOf(props.topicBindingAccess), channelName: 'Reports', threadId: 16 }),
  ],
}));

/**
 * `directSessions` keeps the indexes below it: 2 gives the bindings 0 and 1. Only three indexes
 * are listed, so raising the control's maximum above 3 would add no chats unless the list grows as
 * well.
 */
const TelegramCardPreview = pageOver(
  (props: {
    telegramConnected: boolean;
    supergroupPaired: boolean;
    directSessions: number;
    supergroupTopics: number;
  }) => ({
    ...LOCKED_DOWN,
    connected: props.telegramConnected ? { telegram: BOT } : {},
    supergroup: props.supergroupPaired ? SAMPLE_SUPERGROUP : null,
    bindings: [
      ...[0, 1, 2].filter((index) => index < props.directSessions).map((index) => sampleBinding(index)),
      ...sampleTopics(props.supergroupTopics),
    ],
  }),
);

const page = { category: 'Messaging', layout: 'full' } as const;

export const entries = [
  entry(MessagingSettingsPagePreview, {
    ...page,
    id: 'messaging-settings-page',
    name: 'MessagingSettingsPage',
    description: 'A card for each platform, with the chats that are bound',
    controls: { telegramConnected: true, whatsappConnected: true, bindings: { options: ['many', 'one', 'none'] } },
    variants: { 'Nothing connected': { telegramConnected: false, whatsappConnected: false, bindings: 'none' } },
  }),
  entry(AllowListPreview, {
    ...page,
    id: 'messaging-allow-list',
    name: 'Telegram access',
    description: 'Who may use the bot, who has tried to, and who may write in each chat',
    controls: {
      accessMode: { options: ['owner-only-with-owner', 'owner-only-empty', 'open'] },
      pending: { options: ['three', 'one', 'none'] },
      dmBindingAccess: { options: ACCESS_MODES },
      topicBindingAccess: { options: ACCESS_MODES },
    },
    variants: {
      'Open to anyone': { accessMode: 'open', pending: 'none' },
      'One chat still open': { dmBindingAccess: 'open', topicBindingAccess: 'allow-list' },
    },
  }),
  entry(TelegramCardPreview, {
    ...page,
    id: 'messaging-telegram-card',
    name: 'Telegram chats and topics',
    description: 'Direct chats, and the supergroup with its topics',
    controls: {
      telegramConnected: true,
      supergroupPaired: true,
      directSessions: { value: 1, min: 0, max: 3 },
      supergroupTopics: { value: 3, min: 0, max: 3 },
    },
    variants: { 'No supergroup': { supergroupPaired: false }, 'No topics': { supergroupTopics: 0 } },
  }),
];
