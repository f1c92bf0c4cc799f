import { type BrowserPanes, findOwnershipProblem, type PaneOwner } from '@velto/server-core/sessions/browser/types';
import type { PageOperations } from '@velto/session-tools-core/browser-pane-fns';
import { CodedError } from '@velto/shared/protocol/errors';
import type { Pane } from './pane.ts';
import type { Chat } from './sending/chat.ts';

export interface NewPane {
  id?: string;
  show?: boolean;
  workspaceId?: string | null;
  /** The session whose agent works in it. */
  startedFor?: string;
  /** The address of the remote server that the window is for. */
  server?: string;
}

/** Each chat keeps its window, and minimised ones are easily forgotten. */
const MOST_AT_REST = 9;

/** The panes of all sessions and of the user. */
interface AllPanes {
  readonly hasDisplay: boolean;
  /** The sessions whose agent is at work in a browser now. */
  readonly drivingSessions: Set<string>;
  byLastUse(): Pane[];
  noteUse(pane: Pane): void;
  open(options: NewPane): Pane;
  destroyInstance(id: string): void;
  page(id: string, isRemote: boolean, chat: Chat): PageOperations;
  chatOf(owner: PaneOwner, server: string | undefined): Chat;
  /** Ends when nobody is in the middle of a word. */
  writingPause(): Promise<void>;
}

/**
 * The panes as one session may use them: only those of its workspace and server, and none that another session holds.
 */
export function createSessionPanes(
  panes: AllPanes,
  { sessionId, workspaceId }: PaneOwner,
  server: string | undefined,
): BrowserPanes {
  const key = JSON.stringify([workspaceId, sessionId]);
  const chat = panes.chatOf({ sessionId, workspaceId }, server);
  const all = () => panes.byLastUse().filter((pane) => pane.info.workspaceId === workspaceId && pane.server === server);
  const bound = () => all().filter(({ info }) => info.boundSessionId === sessionId);

  function reach(id: string): Pane {
    const pane = all().find(({ info }) => info.id === id);
    if (pane && (pane.info.boundSessionId ?? sessionId) === sessionId) return pane;
    throw new CodedError('BROWSER_INSTANCE_NOT_OWNED', `Browser window "${id}" is not available to this session.`);
  }

  function bind(pane: Pane): void {
    panes.noteUse(pane);
    const agentControlActive = panes.drivingSessions.has(key);
    pane.update({ boundSessionId: sessionId, ownerSessionId: sessionId, ownerType: 'session', agentControlActive });
  }

  function setControl(agentControlActive: boolean): void {
    // Remembered, since the first command begins before its window exists.
    if (agentControlActive) panes.drivingSessions.add(key);
    else panes.drivingSessions.delete(key);
    for (const pane of bound()) pane.update({ agentControlActive });
  }

  /**
   * Never one in which the user has begun something, or the window of another chat, whose user may be about to sign in
   * there or to answer what its agent has asked. An agent names such a window when its user speaks of it.
   */
  function findFree(): Pane | undefined {
    const free = all().filter(({ info }) => !info.boundSessionId);
    const isOwn = ({ info, startedFor, isUsers }: Pane) =>
      info.ownerSessionId === sessionId && (startedFor === sessionId || !isUsers);
    const unused = free.filter(({ info, isUsers }) => !info.ownerSessionId && !isUsers);
    return free.find(isOwn) ?? unused.find(({ info }) => info.isVisible) ?? unused[0];
  }

  function open(show: boolean): Pane {
    const isAtRest = ({ info, isUsers }: Pane) => !info.isVisible && !info.boundSessionId && !isUsers;
    for (const { info } of panes.byLastUse().filter(isAtRest).slice(MOST_AT_REST)) panes.destroyInstance(info.id);
    return panes.open({ show, workspaceId, startedFor: sessionId, server });
  }

  return {
    hasDisplay: async () => panes.hasDisplay,
    listInstances: async () => all().map(({ info }) => info),
    async createForSession(options = {}) {
      const known = bound()[0] ?? findFree();
      // What another machine does here the user sees.
      const show = options.show || (server !== undefined && !known?.info.isVisible);
      if (show) await panes.writingPause();
      const pane = known ?? open(show);
      bind(pane);
      if (show) await pane.comeForward({ isNew: !known });
      return pane.info.id;
    },
    bindSession: async (id) => bind(reach(id)),
    async focus(id) {
      await panes.writingPause();
      await reach(id).comeForward();
    },
    async hide(id) {
      const pane = reach(id);
      if (server === undefined) await pane.setShown(false);
    },
    destroyInstance: async (id) => panes.destroyInstance(reach(id).info.id),
    setAgentControl: async () => setControl(true),
    clearAgentControl: async () => setControl(false),
    async clearAgentControlForInstance(id) {
      const pane = all().find(({ info }) => info.id === id);
      if (!pane) return { released: false, reason: `Browser window "${id}" not found.` };
      const problem = findOwnershipProblem(pane.info, sessionId);
      if (problem) return { released: false, reason: problem };
      if (!pane.info.agentControlActive)
        return { released: false, reason: 'No active agent overlay on the target window.' };
      panes.drivingSessions.delete(key);
      pane.update({ agentControlActive: false });
      return { released: true };
    },
    async unbindAllForSession() {
      setControl(false);
      // Nobody is left to ask.
      chat.answerAll(false);
      for (const pane of bound()) pane.update({ boundSessionId: null, ownerType: 'manual' });
    },
    async destroyForSession() {
      setControl(false);
      for (const pane of all().filter(({ info }) => info.ownerSessionId === sessionId)) {
        if (pane.isOpenedByUser) pane.update({ boundSessionId: null, ownerSessionId: null, ownerType: 'manual' });
        else panes.destroyInstance(pane.info.id);
      }
    },
    pendingSends: async () => chat.pending(),
    answerSends: async (ids, isAllowed, isAlways) => chat.answer(ids, isAllowed, isAlways),
    allowNextAct: async () => chat.allowNextAct(),
    page: (id) => panes.page(reach(id).info.id, server !== undefined, chat),
  };
}
