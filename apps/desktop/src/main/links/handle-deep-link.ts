import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import type { EventSink, PushTarget } from '@velto/server-core/transport/types';
import { mainLog } from '../logger/index.ts';
import type { Page } from '../shell/types.ts';
import { type DeepLinkTarget, buildDeepLinkWithoutWindowParam, parseDeepLink } from './deep-link.ts';

export interface DeepLinkResult {
  success: boolean;
  error?: string;
  /** The page that was used; -1 when it is gone by now. */
  windowId?: number;
}

/** Gives the RPC client of a window's page, once the page has connected. */
export type ClientResolver = (pageId: number) => string | undefined;

/** The windows, as links use them. */
export interface DeepLinkWindows {
  /** The first few windows that links ask for open at once. */
  mayOpenByLink(url: string): Promise<boolean>;
  createWindow(options: { workspaceId: string; focused: boolean; initialDeepLink: string }): Promise<Page>;
  findWorkspace(nameOrId: string): { id: string } | null;
  focusOrCreateWindow(workspaceId: string): Promise<Page>;
  getAllWindows(): { workspaceId: string }[];
  getFocusedWindow(): Page | null;
  getLastActiveWindow(): Page | null;
  getWorkspaceForWindow(pageId: number): string | null;
  whenReady(page: Page): Promise<void>;
}

/** Brings a window for the link forward and tells it where to go; a failure is in the result, not thrown. */
export async function handleDeepLink(
  url: string,
  windows: DeepLinkWindows,
  sink?: EventSink,
  resolveClientId?: ClientResolver,
  preferredClientId?: string,
): Promise<DeepLinkResult> {
  const named = parseDeepLink(url);
  if (!named) {
    // Links of the sign-in flows are served elsewhere.
    return url.includes('auth-callback') ? { success: true } : { success: false, error: 'Invalid deep link URL' };
  }
  // A window of a workspace that isn't here would show another one, and the next click would open one more.
  const target = { ...named, workspaceId: named.workspaceId && windows.findWorkspace(named.workspaceId)?.id };
  if (target.windowMode) return await openInNewWindow(url, target, windows);

  const page = await pageFor(target, windows);
  if (!page) return { success: false, error: 'No active window to navigate' };
  await windows.whenReady(page);
  const { view, action, actionParams } = target;
  if (view || action) {
    const workspaceId = target.workspaceId ?? windows.getWorkspaceForWindow(page.id) ?? undefined;
    const clientId = resolveClientId ? resolveClientId(page.id) : preferredClientId;
    const to = pushTarget(clientId, workspaceId);
    if (to) sink?.(RPC_CHANNELS.deeplink.NAVIGATE, to, { view, action, actionParams });
  }
  return { success: true, windowId: page.isDestroyed() ? -1 : page.id };
}

async function openInNewWindow(url: string, target: DeepLinkTarget, windows: DeepLinkWindows): Promise<DeepLinkResult> {
  const focused = windows.getFocusedWindow();
  const workspaceId =
    target.workspaceId ??
    (focused && windows.getWorkspaceForWindow(focused.id)) ??
    windows.getAllWindows()[0]?.workspaceId;
  if (!workspaceId) {
    mainLog.error('[DeepLink] No workspace available for new window:', url);
    return { success: false, error: 'No workspace available for new window' };
  }
  if (!(await windows.mayOpenByLink(url))) return { success: false, error: 'The user wants no more windows' };
  const page = await windows.createWindow({
    workspaceId,
    focused: target.windowMode === 'focused',
    initialDeepLink: buildDeepLinkWithoutWindowParam(url),
  });
  return { success: true, windowId: page.id };
}

async function pageFor({ workspaceId }: DeepLinkTarget, windows: DeepLinkWindows): Promise<Page | null> {
  if (workspaceId) return await windows.focusOrCreateWindow(workspaceId);
  const page = windows.getLastActiveWindow();
  page?.focus();
  return page;
}

function pushTarget(clientId: string | undefined, workspaceId: string | undefined): PushTarget | null {
  if (clientId) return { to: 'client', clientId };
  return workspaceId ? { to: 'workspace', workspaceId } : null;
}
