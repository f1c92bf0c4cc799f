import type { EventSink } from '@velto/server-core/transport/types';
import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import type { NotificationTarget } from '@velto/shared/protocol/host';
import { mainLog } from '../logger/index.ts';
import type { Shell } from '../shell/types.ts';
import type { ClientResolver } from '../links/handle-deep-link.ts';
import type { WindowManager } from '../windows/window-manager.ts';

/** Within this time, every window of a workspace has told of an event. */
const SAME_EVENT_MS = 2000;

type Windows = Pick<WindowManager, 'createWindow' | 'getWindowByWorkspace'>;

/** The notifications of the system, and the unread badge. */
export class NotificationService {
  readonly #shell: Pick<Shell, 'notify' | 'setBadge' | 'focused'>;
  readonly #windows: Windows;
  #sink: EventSink | undefined;
  #resolver: ClientResolver | undefined;
  #badgeCount = 0;
  readonly #justShown = new Set<string>();

  constructor(shell: Pick<Shell, 'notify' | 'setBadge' | 'focused'>, windows: Windows) {
    this.#shell = shell;
    this.#windows = windows;
  }

  setEventSink(sink: EventSink, resolver?: ClientResolver): void {
    this.#sink = sink;
    this.#resolver = resolver;
  }

  show(title: string, body: string, target: NotificationTarget): void {
    const notice = JSON.stringify([title, body, target]);
    // The windows behind ask also for a chat that the user has before them in the one in front.
    const isInFront = target.sessionId !== '' && this.#shell.focused()?.url().includes(target.sessionId);
    if (isInFront || this.#justShown.has(notice)) return;
    this.#justShown.add(notice);
    setTimeout(() => this.#justShown.delete(notice), SAME_EVENT_MS).unref();
    this.#shell.notify(title, body, () => {
      mainLog.info('[notifications] Clicked', target);
      this.#open(target).catch((error) => mainLog.error('[notifications] A click could not be followed:', error));
    });
  }

  readonly updateBadgeCount = (count: number): void => {
    if (count === this.#badgeCount) return;
    this.#badgeCount = count;
    this.#shell.setBadge(count);
    this.announceBadge();
  };

  /** Each window draws the count into its own icon. */
  announceBadge(): void {
    this.#sink?.(RPC_CHANNELS.badge.DRAW, { to: 'all' }, { count: this.#badgeCount });
  }

  readonly isAnyWindowFocused = (): boolean => this.#shell.focused() !== null;

  async #open({ workspaceId, sessionId, route }: NotificationTarget): Promise<void> {
    const page = this.#windows.getWindowByWorkspace(workspaceId);
    if (!page) {
      // A window that is still starting would not hear a push.
      const first = route || (sessionId ? `allSessions/session/${encodeURIComponent(sessionId)}` : undefined);
      await this.#windows.createWindow({ workspaceId, route: first });
      return;
    }
    page.focus();
    const clientId = this.#resolver?.(page.id);
    const record = { workspaceId, sessionId, ...(route ? { route } : {}) };
    const to = clientId ? ({ to: 'client', clientId } as const) : ({ to: 'workspace', workspaceId } as const);
    this.#sink?.(RPC_CHANNELS.notification.NAVIGATE, to, record);
  }
}
