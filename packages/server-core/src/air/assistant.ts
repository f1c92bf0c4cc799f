/*
 * Lets a user talk with an agent about a canvas through a hidden session, whose id is kept in a
 * record on the disk. `ask` finds or creates that session, connects the canvas tools, takes a
 * snapshot of the workspace and then sends the question. The read methods turn the session's
 * messages into turns and compare the snapshot with what exists after the run. Snapshots live in
 * memory, so after a restart nothing is reported as made until the next question.
 */
import type { AirAssistantConversation, AirAssistantTurn, AirMade } from '@velto/shared/air/spec';
import { readAssistantRecord, switchAssistantSession } from '@velto/shared/air/storage/index';
import type { Session } from '@velto/shared/protocol/sessions';
import { createKeyedMutex } from '@velto/shared/utils/keyed-mutex';
import { needsBriefing } from '../sessions/records/message-records.ts';
import { canvasToolCallbacks } from './canvas-tools.ts';
import type { AirGround, Canvases } from './canvases.ts';
import { ASSISTANT_MODE } from './edit-rights.ts';
import { canvasKey, type Place } from './host.ts';
import { isOwnChat } from './own-chats.ts';
import { madeInRun, snapshotEntities, type EntitySnapshot } from './made-entities.ts';
import { summonColleagues } from './summon.ts';

export const ASSISTANT_SESSION_NAME = 'Air assistant';

const BRIEFING = `You are the assistant of a canvas, on which prompts lie as blocks and feed each other their answers.
Look at it with read_canvas before you change it: the user edits it too. Change it with edit_canvas, and lay out a process of several steps with build_process. New blocks are idle; the user runs them.
You can also make skills, sources, flows and automations in this workspace. Do what is asked, then say in a sentence or two what changed. Do not recite this.`;

/**
 * Keeps what the two sides said to each other. User messages with the purpose 'answer',
 * intermediate assistant messages and all other roles are left out.
 */
function turnsOf({ messages }: Session): AirAssistantTurn[] {
  return messages
    .filter(
      ({ role, purpose, isIntermediate }) =>
        (role === 'user' && purpose !== 'answer') || (role === 'assistant' && !isIntermediate),
    )
    .map(({ role, content }) => ({ who: role === 'user' ? 'you' : 'it', text: content }));
}

type Air = AirGround & { canvases: Canvases };

/** One remembered conversation for each canvas, whose agent can read and change it. */
export class Assistant {
  readonly #air: Air;
  /** By session, the workspace as it was at the last question. */
  readonly #before = new Map<string, { root: string; entities: EntitySnapshot }>();
  readonly #asking = createKeyedMutex();

  constructor(air: Air) {
    this.#air = air;
  }

  /** Answers the session's id as soon as the question is stored. */
  ask(place: Place, prompt: string): Promise<string> {
    // Questions on one canvas wait for each other. Two first questions at once would otherwise
    // both find no session and create one each.
    return this.#asking(canvasKey(place), async () => {
      const { host, canvases } = this.#air;
      const { workspace } = place;
      // Throws for a canvas that does not exist, before a session is created for it.
      canvases.require(place);
      const { id: sessionId, messages } = (await this.#find(place)) ?? (await this.#create(place));
      host.setSessionToolCallbacks(sessionId, canvasToolCallbacks(canvases, place));
      // Has to happen before the question is sent, or things the agent makes would count as
      // already there. It replaces the former snapshot, so `readMade` covers the last question
      // alone.
      this.#before.set(sessionId, { root: workspace.rootPath, entities: snapshotEntities(workspace.rootPath) });
      const { context: colleagues } = await summonColleagues(host, { sessionId, workspace, message: prompt });
      // The briefing and the colleagues' text travel as context beside the prompt. With neither,
      // the joined text is empty and `context` becomes undefined.
      const context =
        [needsBriefing(messages, prompt) && BRIEFING, colleagues].filter(Boolean).join('\n\n') || undefined;
      await new Promise<void>((resolve, reject) => {
        // Whichever comes first settles the promise: the callback, or the end of `sendMessage`. A
        // failure before the callback reaches the caller; a later one has no effect here, since a
        // promise settles once.
        host.sendMessage(sessionId, prompt, null, null, { context }, () => resolve()).then(resolve, reject);
      });
      return sessionId;
    });
  }

  /**
   * Null when no session is recorded, when the recorded one is not this canvas's own chat, or when
   * the host no longer has it. `ask` then starts a new conversation.
   */
  async #find(place: Place): Promise<Session | null> {
    const { host } = this.#air;
    const { sessionId } = readAssistantRecord(place.workspace.rootPath, place.canvasId);
    return sessionId && isOwnChat(host, place, sessionId) ? host.getSession(sessionId) : null;
  }

  async #create({ workspace, canvasId }: Place): Promise<Session> {
    const options = { name: ASSISTANT_SESSION_NAME, hidden: true, permissionMode: ASSISTANT_MODE } as const;
    const session = await this.#air.host.createSession(workspace.id, options, { emitCreatedEvent: false });
    // The record is switched after the session exists, so a failed creation leaves the former
    // record in place.
    switchAssistantSession(workspace.rootPath, canvasId, session.id);
    return session;
  }

  async readTurns(place: Place): Promise<AirAssistantConversation | null> {
    const session = await this.#find(place);
    if (!session) return null;
    // After a restart the user can answer its open question without asking anew.
    this.#air.host.setSessionToolCallbacks(session.id, canvasToolCallbacks(this.#air.canvases, place));
    const turns = turnsOf(session);
    const made = await this.readMade(session.id);
    const last = turns.at(-1);
    // `last` is the same object as in `turns`, so this adds to the returned list. While the latest
    // question has no reply yet, nothing is attached, since the made things would land on the
    // user's turn.
    if (last?.who === 'it' && made.length > 0) last.made = made;
    return { sessionId: session.id, turns };
  }

  /**
   * Joins the replies of the whole conversation, not just the latest; an unknown session gives an
   * empty text.
   */
  async readReplies(sessionId: string): Promise<string> {
    const session = await this.#air.host.getSession(sessionId);
    const replies = session ? turnsOf(session).filter(({ who }) => who === 'it') : [];
    return replies.map(({ text }) => text).join('\n\n');
  }

  async readMade(sessionId: string): Promise<AirMade[]> {
    const before = this.#before.get(sessionId);
    // Without a snapshot there is nothing to compare with, so the session is not even fetched and
    // the result is an empty list.
    const session = before && (await this.#air.host.getSession(sessionId));
    return session ? madeInRun(before.root, before.entities, session.messages) : [];
  }
}
