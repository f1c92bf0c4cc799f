import { i18n } from '@velto/shared/i18n/instance';
import type { PermissionMode } from '@velto/shared/permissions/mode-types';
import type { CreateSessionOptions } from '@velto/shared/protocol/sessions';
import { cn, escapeToLine, ForeignText, isOnNetworkShare } from '@velto/ui';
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

/** In Explore an agent changes nothing, and one that wants to could write a link for it. */
export const confirmAskMode = (chatName: string): Promise<boolean> =>
  confirmUnlessAsking({
    title: i18n.t('link.modeTitle', { mode: i18n.t('mode.askToEdit') }),
    description: `${shortName(chatName)}: ${i18n.t('mode.askFullDesc')}`,
  });

export const confirmSignIn = (slug: string): Promise<boolean> =>
  confirmUnlessAsking({ title: i18n.t('link.signInTitle', { name: shortName(slug) }) });

export const confirmDeletion = (chatName: string): Promise<boolean> =>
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

function confirmText(text: string, isSent: boolean, folder: ReactNode, mode: PermissionMode): Promise<boolean> {
  const actsUnasked = mode === 'allow-all';
  return confirmForeignText({
    title: i18n.t(isSent ? 'link.sendTitle' : 'link.newChat'),
    body: (
      <>
        {i18n.t('link.sendBody')}
        <Fact name={i18n.t('link.mode')}>
          <span className={cn('block', actsUnasked && 'text-destructive-ink')}>{i18n.t(MODE_KEYS[mode].name)}</span>
          <span className="text-muted">{i18n.t(MODE_KEYS[mode].description)}</span>
        </Fact>
        <Fact name={i18n.t('link.folder')}>{folder}</Fact>
      </>
    ),
    text,
    ...(isSent && { confirmLabel: i18n.t('common.send') }),
    destructive: actsUnasked,
  });
}

const confirmFolder = (folder: ReactNode): Promise<boolean> =>
  confirmUnlessAsking({
    title: i18n.t('link.newChat'),
    description: <Fact name={i18n.t('link.folder')}>{folder}</Fact>,
  });

/** The options that the user agreed to for a chat that a link asks for, or nothing after a no. */
export async function approveLinkedChat(
  workspaceId: string,
  options: CreateSessionOptions,
  { input: text, send }: ParsedRoute['params'],
): Promise<CreateSessionOptions | undefined> {
  // The rest of their sentence would go to the new chat, and its Enter would send the link's text along.
  const interrupts = isWriting();
  const settings = await desktopApi().getWorkspaceSettings(workspaceId);
  // Always passed on, so that the chat starts in the very mode that was judged here.
  const permissionMode = options.permissionMode ?? settings?.permissionMode ?? 'safe';
  const folder = describeFolder(options, settings?.workingDirectory);
  const approved = { ...options, permissionMode };
  const isSent = send === 'true';
  if (text && (isSent || interrupts))
    return (await confirmText(text, isSent, folder, permissionMode)) ? approved : undefined;
  if (permissionMode === 'allow-all' && !(await confirmAllowAll(i18n.t('link.newChat')))) return undefined;
  const asksForFolder = interrupts || isOnNetworkShare(options.workingDirectory ?? '');
  if (asksForFolder && !(await confirmFolder(folder))) return undefined;
  return approved;
}
