import { type ExternalEventInput, externalEventSubject } from '@velto/shared/automations/events';
import { AutomationSystem } from '@velto/shared/automations/system/automation-system';
import type { SessionMetadataSnapshot } from '@velto/shared/automations/system/session-changes';
import { getWorkspaceByNameOrId } from '@velto/shared/config/workspaces';
import { sessionLogger } from './runtime-hooks.ts';
import { getSessionPath } from '@velto/shared/sessions/paths';
import type { SessionSignals, Signals } from './signals.ts';
import type { ManagedSession } from './types.ts';

/** The connections of triggers that reach outwards. */
interface Subscriptions {
  start(workspaceId: string): Promise<void>;
  stop(workspaceId: string): void;
  disposeAll(): void;
}

/** Of the live session and not of its file, which lags behind and can name a mode that was never in force. */
function snapshotOf(session: ManagedSession): SessionMetadataSnapshot {
  const { permissionMode, labels, isFlagged, sessionStatus, name, agentWords, workspace, id } = session;
  const folder = session.workingDirectory ?? getSessionPath(workspace.rootPath, id);
  return { permissionMode, labels, isFlagged, sessionStatus, sessionName: name, agentWords, folder };
}

const countMessages = ({ messages, messageCount = 0 }: ManagedSession) => messages.length || messageCount;

/** Keeps the automations of every open workspace running, and tells them what happens to its sessions. */
export class WorkspaceAutomations {
  /** Given by the host. */
  subscriptions?: Subscriptions;
  readonly #signals: Signals<SessionSignals>;
  readonly #sessions: ReadonlyMap<string, ManagedSession>;
  /** By folder. */
  readonly #systems = new Map<string, AutomationSystem>();
  #isDisposed = false;

  constructor(signals: Signals<SessionSignals>, sessions: ReadonlyMap<string, ManagedSession>) {
    this.#signals = signals;
    this.#sessions = sessions;
  }

  /** Does nothing where they run already. */
  open(workspaceRootPath: string, workspaceId: string): void {
    const running = this.#systems.get(workspaceRootPath);
    if (this.#isDisposed || running?.workspaceId === workspaceId) return;
    // A folder that was taken off the list and added again has a new id.
    if (running) this.close(running.workspaceId);
    const place = () => ({ workspaceId, workspaceRootPath, maxDepth: system.getMaxAutomationDepth() });
    const system: AutomationSystem = new AutomationSystem({
      workspaceId,
      workspaceRootPath,
      enableScheduler: true,
      findSession: (id) => {
        const session = this.#sessions.get(id);
        return session && snapshotOf(session);
      },
      onPromptsReady: (prompts) => this.#signals.raise('promptsReady', place(), prompts),
      onFlowsReady: (flows) => this.#signals.raise('flowsReady', place(), flows),
      onAirGroupsReady: (groups) => this.#signals.raise('airGroupsReady', place(), groups),
    });
    this.#systems.set(workspaceRootPath, system);
    this.subscriptions
      ?.start(workspaceId)
      .catch((error) => sessionLogger().warn(`Failed to start external subscriptions for ${workspaceId}:`, error));
  }

  close(workspaceId: string): void {
    for (const [root, system] of this.#systems) {
      if (system.workspaceId !== workspaceId) continue;
      system.dispose();
      this.#systems.delete(root);
    }
    this.subscriptions?.stop(workspaceId);
  }

  dispose(): void {
    this.#isDisposed = true;
    for (const system of this.#systems.values()) system.dispose();
    this.#systems.clear();
    this.subscriptions?.disposeAll();
  }

  systemOf({ workspace }: ManagedSession): AutomationSystem | undefined {
    return this.#systems.get(workspace.rootPath);
  }

  #find(nameOrId: string): AutomationSystem | undefined {
    const workspace = getWorkspaceByNameOrId(nameOrId);
    return workspace ? this.#systems.get(workspace.rootPath) : undefined;
  }

  // What changes.

  reload(root: string): void {
    const system = this.#systems.get(root);
    if (!system) return;
    const { success, automationCount, errors } = system.reloadConfig();
    if (success) sessionLogger().info(`Reloaded ${automationCount} automations for workspace ${system.workspaceId}`);
    else sessionLogger().error(`Failed to reload automations for workspace ${system.workspaceId}:`, errors);
  }

  labelsChanged(root: string): void {
    void this.#systems.get(root)?.emitLabelConfigChange();
  }

  /** What the session is now sets nothing off; only what changes from here on. */
  noteSession(session: ManagedSession): void {
    this.systemOf(session)?.setInitialSessionMetadata(session.id, snapshotOf(session));
  }

  forgetSession(session: ManagedSession): void {
    this.systemOf(session)?.removeSessionMetadata(session.id);
  }

  /** A hidden one is a step of something else, and one without a message was never begun. */
  sessionDeleted(session: ManagedSession): void {
    if (session.hidden || !countMessages(session)) return;
    const context = { ...snapshotOf(session), sessionId: session.id, isFromUser: true };
    this.systemOf(session)?.publishAgentEvent('SessionEnd', { hook_event_name: 'SessionEnd' }, context);
  }

  sessionChanged(session: ManagedSession): void {
    if (session.isDeleted) return;
    // The hidden chat that edits settings ends as "done", which is no news to whoever waits for a chat of theirs.
    if (session.systemPromptPreset === 'mini') this.noteSession(session);
    else void this.systemOf(session)?.updateSessionMetadata(session.id, snapshotOf(session));
  }

  // The outside.

  /** Does not wait for the actions: a sender that is kept waiting sends again. */
  async emitExternalEvent(workspaceId: string, input: ExternalEventInput): Promise<boolean> {
    const system = this.#find(workspaceId);
    void system?.emit('ExternalEvent', { ...input, subject: externalEventSubject(input.trigger, input.type) });
    return system !== undefined;
  }

  async reloadSubscriptions(workspaceId: string): Promise<void> {
    const system = this.#find(workspaceId);
    if (system) await this.subscriptions?.start(system.workspaceId);
  }

  getSummary(workspaceId: string): { automationCount: number; schedulerRunning: boolean } {
    const system = this.#find(workspaceId);
    const matchers = Object.values(system?.getConfig().automations ?? {}).flat();
    return { automationCount: matchers.length, schedulerRunning: system !== undefined };
  }
}
