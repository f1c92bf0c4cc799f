import { chatNodeOf, contextFor, findBlock, isLive } from '@velto/shared/air/spec';
import { compact } from '@velto/shared/utils/compact';
import type { AirBlock, AirCanvas, AirGroup } from '@velto/shared/air/spec';
import { readBlockOutput } from '@velto/shared/air/storage/index';
import type { Session } from '@velto/shared/protocol/sessions';
import { sessionLogger } from '../../sessions/runtime-hooks.ts';
import type { AirGround, Canvases } from '../canvases.ts';
import { canvasKey, type Place, runKey } from '../host.ts';
import { connectionFor, createBlockSession } from '../block-session.ts';

type Air = AirGround & { canvases: Canvases };

/** Whether the block is the chat's next message: never answered, and no agent has heard of one behind it. */
function isNextMessage({ workspace, canvasId }: Place, canvas: AirCanvas, group: AirGroup, block: AirBlock): boolean {
  const later = group.blockIds.slice(group.blockIds.indexOf(block.id) + 1).flatMap((id) => findBlock(canvas, id) ?? []);
  const isAnswered = block.status === 'done' || readBlockOutput(workspace.rootPath, canvasId, block.id);
  return !isAnswered && later.every((other) => other.status === 'queued' || !other.sessionId);
}

/**
 * A run of the frame answers a chat's messages anew, each in a session of its own, and the chat's own never hears it.
 * Nor does it hear of a message that was undone, and came back behind those that it has answered since.
 */
function remembersAll(canvas: AirCanvas, { blockIds, sessionId }: AirGroup): boolean {
  const messages = blockIds.flatMap((id) => findBlock(canvas, id) ?? []);
  const answered = messages.filter((other) => isLive(other) && other.sessionId && other.ranAt);
  const last = answered.toSorted((a, b) => a.ranAt! - b.ranAt!).at(-1);
  const isOwn = (other: AirBlock) => other.sessionId === sessionId;
  return !last || (isOwn(last) && answered.slice(answered.findIndex(isOwn)).every(isOwn));
}

/** Sources that the user has switched off go; those that the agent has switched on itself stay. */
function sourcesFor(session: Session, canvas: AirCanvas, group: AirGroup, block: AirBlock): string[] {
  const active = session.enabledSourceSlugs ?? [];
  const previous = group.blockIds
    .map((id) => findBlock(canvas, id))
    .findLast((other) => other?.id !== block.id && other?.sessionId === session.id);
  if (!previous) return block.sources ?? active;
  const agentsOwn = active.filter((slug) => !previous.sources?.includes(slug));
  return [...new Set([...agentsOwn, ...(block.sources ?? [])])];
}

/** The sessions that chat nodes continue, and the one that is started ahead of a new chat's first message. */
export class ChatSessions {
  readonly #air: Air;
  #warmUp: { key: string; sessionId?: string } | undefined;

  constructor(air: Air) {
    this.#air = air;
  }

  /**
   * Whether the block goes on in a session that was given the answers of what feeds the chat, and gets them no more.
   */
  hasContext(place: Place, canvas: AirCanvas, block: AirBlock): boolean {
    const group = chatNodeOf(canvas, block.id);
    if (!group?.sessionId || !this.#settingsMatch(place, group, block)) return false;
    const messages = group.blockIds.map((id) => findBlock(canvas, id));
    const isAnswered = messages.some((other) => other?.status === 'done' && other.sessionId === group.sessionId);
    return isAnswered && remembersAll(canvas, group) && isNextMessage(place, canvas, group, block);
  }

  /** By the connection that the session is bound to: under a new default, the recorded one would be asked unseen. */
  #settingsMatch(place: Place, group: AirGroup, block: AirBlock): boolean {
    if (group.sessionModel !== block.model || group.sessionPermissionMode !== block.permissionMode) return false;
    const session = this.#air.host.getSessions(place.workspace.id).find(({ id }) => id === group.sessionId);
    return connectionFor(place, session ?? {})?.slug === connectionFor(place, block)?.slug;
  }

  /** The chat's own session where the block goes on with it, otherwise a new one. */
  async open(place: Place, canvas: AirCanvas, block: AirBlock, create: () => Promise<Session>): Promise<Session> {
    const { host } = this.#air;
    const group = chatNodeOf(canvas, block.id);
    if (!group) return create();
    if (this.#warmUp?.key === canvasKey(place) + group.id) this.#warmUp = undefined;
    const isNext = isNextMessage(place, canvas, group, block);
    const { sessionId } = group;
    // A chat that was stopped at a sign-in would take every later end of a turn for a pause.
    const isFree = isNext && sessionId && this.#settingsMatch(place, group, block) && !host.isAwaitingAuth(sessionId);
    const continued = isFree && remembersAll(canvas, group) && (await host.getSession(sessionId));
    if (continued) {
      // An accepted plan has raised the session's mode.
      await host.setSessionPermissionMode(continued.id, block.permissionMode ?? 'safe');
      host.setSessionPromptPreset(continued.id, 'air-block');
      const active = continued.enabledSourceSlugs ?? [];
      const wanted = sourcesFor(continued, canvas, group, block);
      const isSame = wanted.length === active.length && wanted.every((slug) => active.includes(slug));
      if (!isSame) await host.setSessionSources(continued.id, wanted);
      return continued;
    }
    if (sessionId) this.#record(place, group.id);
    const session = await create();
    if (isNext) this.#record(place, group.id, session.id, block);
    return session;
  }

  /** Once the block has other settings than the session was made with. */
  recordSettings(place: Place, { id, sessionId }: AirBlock): void {
    const canvas = this.#air.canvases.load(place);
    const group = chatNodeOf(canvas, id);
    if (sessionId && group?.sessionId === sessionId) this.#record(place, group.id, sessionId, findBlock(canvas, id));
  }

  waitingIn(place: Place, { id }: AirBlock): AirBlock[] {
    const canvas = this.#air.canvases.load(place);
    const messages = chatNodeOf(canvas, id)?.blockIds.flatMap((other) => findBlock(canvas, other) ?? []) ?? [];
    return messages.filter(({ status }) => status === 'queued');
  }

  #record(place: Place, groupId: string, sessionId?: string, block?: AirBlock): void {
    const canvas = this.#air.canvases.load(place);
    const group = canvas.groups?.find(({ id }) => id === groupId);
    if (!group) return;
    const recorded = compact({
      ...group,
      sessionId,
      sessionModel: block?.model,
      sessionPermissionMode: block?.permissionMode,
      sessionLlmConnection: block?.llmConnection,
    });
    const groups = canvas.groups?.map((other) => (other === group ? recorded : other));
    this.#air.canvases.write(place, { ...canvas, groups });
  }

  /** Never fails for the session: the first message then starts its agent as usual. */
  async warm(place: Place, blockId: string): Promise<void> {
    const { host, canvases, inFlight } = this.#air;
    const canvas = canvases.load(place);
    const block = findBlock(canvas, blockId);
    const group = chatNodeOf(canvas, blockId);
    if (!block || !group || inFlight.has(runKey(place, blockId)) || !isNextMessage(place, canvas, group, block)) return;
    // A chat whose first message failed has a conversation to go on with.
    if (block.sessionId || contextFor(blockId, canvas).length > 0) return;
    const previous = this.#warmUp;
    const warmUp: { key: string; sessionId?: string } = { key: canvasKey(place) + group.id };
    const isCurrent =
      !previous?.sessionId || (previous.sessionId === group.sessionId && this.#settingsMatch(place, group, block));
    if (previous?.key === warmUp.key && isCurrent) return;
    this.#warmUp = warmUp;
    try {
      if (previous?.sessionId) await host.deleteSession(previous.sessionId);
      const enabledSourceSlugs = block.sources?.length ? block.sources : undefined;
      const { id } = await createBlockSession(host, place, block, 'chat', { enabledSourceSlugs });
      // The block's message was sent meanwhile, or another chat is warmed now.
      if (this.#warmUp !== warmUp) return await host.deleteSession(id);
      warmUp.sessionId = id;
      this.#record(place, group.id, id, block);
      void host.warmSession(id);
    } catch (error) {
      if (this.#warmUp === warmUp) this.#warmUp = undefined;
      sessionLogger().warn('[Air] No session was warmed:', error);
    }
  }

  forgetWarmUp(keyPrefix: string): void {
    if (this.#warmUp?.key.startsWith(keyPrefix)) this.#warmUp = undefined;
  }
}
