import { i18n } from '@velto/shared/i18n/instance';
import type { PermissionMode } from '@velto/shared/permissions/mode-types';
import type { CreateSessionOptions } from '@velto/shared/protocol/sessions';
import { cn, CountedScroll, escapeToLine, ForeignText, isOnNetworkShare } from '@velto/ui';
import type { ReactNode } from 'react';
import type { ParsedRoute } from '../../../shared/route-parser.ts';
import { desktopApi } from '../../lib/desktop-api.ts';
import { isWriting } from '../../lib/focus/aim.ts';
import { MODE_KEYS } from '../chat-input/index.ts';
import { confirmForeignText } from '../ui/confirm-foreign-text.tsx';
import { confirmUnlessAsking } from '../ui/confirm.ts';

const MAX_NAME_LENGTH = 80;

/** A link can choose a chat's name, and a long one must not push the buttons away. */
const shortName = (name: string): string =>
  escapeToLine(name.length > MAX_NAME_LENGTH ? `${name.slice(0, MAX_NAME_LENGTH)}…` : name);

/** Only the user lets an agent act without asking. */
export const confirmAllowAll = (chatName: string): Promise<boolean> =>
  confirmUnlessAsking({
    title: i18n.t('dialog.allowAllConfirmation'),
    description: `${shortName(chatName)}: ${i18n.t('mode.executeFullDesc')}`,
    confirmLabel: i18n.t('mode.execute'),
    destructive: true,
  });

/**
 * In Explore an agent changes nothing, and one that wants to could write a link for it. Each change of a mode, also
 * back to Explore, can set off an automation.
 */
export const confirmMode = (chatName: string, mode: PermissionMode): Promise<boolean> =>
  confirmUnlessAsking({
    title: i18n.t('link.modeTitle', { mode: i18n.t(MODE_KEYS[mode].name) }),
    description: `${shortName(chatName)}: ${i18n.t(MODE_KEYS[mode].description)}`,
  });

/** An automation may wait for it. */
export function confirmFlag(chatName: string, isFlagged: boolean): Promise<boolean> {
  const title = i18n.t(isFlagged ? 'sessionMenu.flag' : 'sessionMenu.unflag');
  return confirmUnlessAsking({ title, description: shortName(chatName), confirmLabel: title });
}

/** An automation may send the name to an agent, so all of it is shown. */
export const confirmRename = (chatName: string, text: string): Promise<boolean> =>
  confirmForeignText({
    title: i18n.t('common.rename'),
    body: shortName(chatName),
    text,
    confirmLabel: i18n.t('common.rename'),
  });

export const confirmSignIn = (slug: string): Promise<boolean> =>
  confirmUnlessAsking({ title: i18n.t('link.signInTitle', { name: shortName(slug) }) });

export const confirmChatDeletion = (chatName: string): Promise<boolean> =>
  confirmUnlessAsking({
    title: i18n.t('dialog.deleteSessionConfirmation', { name: shortName(chatName) }),
    description: `${i18n.t('link.asksToDelete')} ${i18n.t('dialog.cannotBeUndone')}`,
    confirmLabel: i18n.t('common.delete'),
    destructive: true,
  });

export const confirmSourceDeletion = (slug: string): Promise<boolean> =>
  confirmUnlessAsking({
    title: i18n.t('dialog.deleteEntity.title', { name: shortName(slug) }),
    description: i18n.t('dialog.deleteEntity.body'),
    confirmLabel: i18n.t('common.delete'),
    destructive: true,
  });

/** Whoever pastes it later may not look at it. */
export const confirmCopying = (text: string): Promise<boolean> =>
  confirmForeignText({
    title: i18n.t('link.copyTitle'),
    body: i18n.t('link.copyBody'),
    text,
    confirmLabel: i18n.t('common.copy'),
  });

function Fact({ name, children }: { name: string; children: ReactNode }) {
  return (
    <span className="mt-2 flex items-baseline gap-3">
      <span className="w-16 shrink-0">{name}</span>
      <span className="text-foreground min-w-0">{children}</span>
    </span>
  );
}

function describeFolder({ workingDirectory: asked, projectId }: CreateSessionOptions, usual?: string | null) {
  if (!asked && projectId) return i18n.t('link.projectFolder');
  const folder = !asked || asked === 'user_default' ? usual : asked;
  if (!folder || asked === 'none') return i18n.t('link.noFolder');
  return (
    <ForeignText isCode className="text-[12px]">
      {folder}
    </ForeignText>
  );
}

interface Setup {
  mode: PermissionMode;
  folder: ReactNode;
  /** What the link chose besides, by the key of its name. */
  chosen: [key: string, value: string][];
}

const SetupFacts = ({ mode, folder, chosen }: Setup) => (
  <>
    <Fact name={i18n.t('link.mode')}>
      <span className={cn('block', mode === 'allow-all' && 'text-destructive-ink')}>
        {i18n.t(MODE_KEYS[mode].name)}
      </span>
      <span className="text-muted">{i18n.t(MODE_KEYS[mode].description)}</span>
    </Fact>
    {chosen.map(([key, value]) => (
      <Fact key={key} name={i18n.t(key)}>
        <ForeignText>{value}</ForeignText>
      </Fact>
    ))}
    <Fact name={i18n.t('link.folder')}>{folder}</Fact>
  </>
);

function confirmText(text: string, isSent: boolean, setup: Setup): Promise<boolean> {
  return confirmForeignText({
    title: i18n.t(isSent ? 'link.sendTitle' : 'link.newChat'),
    body: (
      <>
        {i18n.t('link.sendBody')}
        <SetupFacts {...setup} />
      </>
    ),
    text,
    ...(isSent && { confirmLabel: i18n.t('common.send') }),
    destructive: setup.mode === 'allow-all',
  });
}

const confirmSetup = (setup: Setup): Promise<boolean> =>
  confirmUnlessAsking({
    title: i18n.t('link.newChat'),
    description: (
      <CountedScroll className="max-h-[55vh]">
        <SetupFacts {...setup} />
      </CountedScroll>
    ),
    destructive: setup.mode === 'allow-all',
  });

/** The options that the user agreed to for a chat that a link asks for, or nothing after a no. */
export async function approveLinkedChat(
  workspaceId: string,
  options: CreateSessionOptions,
  { input: text, send, name, label, status }: ParsedRoute['params'],
): Promise<CreateSessionOptions | undefined> {
  // The rest of their sentence would go to the new chat, and its Enter would send the link's text along.
  const interrupts = isWriting();
  const settings = await desktopApi().getWorkspaceSettings(workspaceId);
  // Always passed on, so that the chat starts in the very mode that was judged here.
  const mode = options.permissionMode ?? settings?.permissionMode ?? 'safe';
  // Automations wait for labels and states, and may send the chat's name to an agent.
  const chosen = Object.entries({ 'common.name': name, 'table.label': label, 'flows.labelStatus': status }).flatMap(
    ([key, value]): Setup['chosen'] => (value ? [[key, value]] : []),
  );
  const setup = { mode, chosen, folder: describeFolder(options, settings?.workingDirectory) };
  const isSent = send === 'true';
  const isAsked = interrupts || chosen.length > 0;
  const ask = () => {
    if (text && (isSent || isAsked)) return confirmText(text, isSent, setup);
    if (isAsked || isOnNetworkShare(options.workingDirectory ?? '')) return confirmSetup(setup);
    return mode !== 'allow-all' || confirmAllowAll(i18n.t('link.newChat'));
  };
  return (await ask()) ? { ...options, permissionMode: mode } : undefined;
}
