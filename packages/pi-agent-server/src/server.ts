/*
 * Turns the host's messages into calls on one library session, and answers through `send`.
 * Prompts, compactions and model changes pass through one chain of promises, so that they run one
 * after another. Stops, steering, tool answers and side questions go past that chain and can take
 * effect while a run is at work. `start` has to finish before anything else is called, since it
 * alone sets the session. Model settings are stored on arrival and read when their queued change
 * is applied.
 */
import { existsSync } from 'node:fs';
import type { AgentSession } from '@earendil-works/pi-coding-agent';
import type { LLMQueryRequest } from '@velto/shared/agent/backend/types';
import type {
  CompactionSummary,
  HostMessage,
  HostRequest,
  PiInit,
  PiPrompt,
  RequestResults,
} from '@velto/shared/agent/pi/protocol';
import { messageOf } from '@velto/shared/utils/message-of';
import { send } from './channel.ts';
import { HostExtension } from './host-extension.ts';
import { Models } from './models.ts';
import { askOnce } from './one-shot.ts';
import { Run } from './run.ts';
import { createSession } from './session.ts';

/** Does what the host's messages ask of one conversation. */
export class AgentServer {
  readonly #settings: Pick<PiInit, 'model' | 'miniModel' | 'thinkingLevel'>;
  readonly #models: Models;
  readonly #extension = new HostExtension(() => this.#running);
  #session!: AgentSession;
  #running: Run | undefined;
  /** The run at work, or the one that waits until a stopped one has ended. */
  #latest: Run | undefined;
  /** The library takes one prompt or compaction at a time. */
  #work: Promise<unknown> = Promise.resolve();
  #toldSessionId: string | undefined;

  private constructor({ model, miniModel, thinkingLevel }: PiInit, models: Models) {
    this.#settings = { model, miniModel, thinkingLevel };
    this.#models = models;
  }

  static async start(init: PiInit): Promise<AgentServer> {
    const server = new AgentServer(init, await Models.create(init));
    server.#session = await createSession(init, server.#models, server.#extension);
    process.env.VELTO_PI_MODEL_API = server.#session.model?.api;
    return server;
  }

  /** None before the first message is on the disk: the host would ask to continue what isn't there. */
  get storedSessionId(): string | undefined {
    const { sessionFile, sessionId } = this.#session;
    return sessionFile && existsSync(sessionFile) ? sessionId : undefined;
  }

  /**
   * Resolves once the work queued up to now has settled, whether well or badly. `#work` never
   * rejects, so a failed task doesn't fail the stop.
   */
  async stopRun(): Promise<void> {
    this.#latest?.stop();
    this.#session.abortCompaction();
    await this.#work;
  }

  async handle(message: Exclude<HostMessage, { type: 'init' | 'shutdown' }>): Promise<void> {
    switch (message.type) {
      case 'register_tools':
        return this.#extension.offer(message.tools);
      case 'prompt':
        return this.#prompt(message);
      case 'steer':
        // For a run that has ended, the host gives the message a turn of its own.
        return this.#latest?.prompt.id === message.id ? this.#latest.steer(message.message) : undefined;
      case 'ping':
        return send({ type: 'pong' });
      case 'abort':
        return this.stopRun();
      case 'pre_tool_use_response':
        return this.#extension.answer(message.requestId, message);
      case 'tool_execute_response':
        return this.#extension.answer(message.requestId, message.result);
      case 'set_model':
        // Stored ahead of the queue: if two changes arrive during a run, both tasks later apply
        // the second model.
        this.#settings.model = message.model;
        return this.#inOrder(() => this.#applyModel());
      case 'set_thinking_level':
        this.#settings.thinkingLevel = message.level;
        return this.#session.setThinkingLevel(message.level);
      case 'token_update':
        return this.#models.setAuth(message.piAuth);
      default:
        return this.#respond(message);
    }
  }

  /**
   * Starts the task when everything queued before it has settled. The caller gets the task's own
   * failure, while the chain keeps a copy that swallows it; otherwise one failed compaction would
   * block every later prompt.
   */
  #inOrder<Result>(task: () => Promise<Result>): Promise<Result> {
    const result = this.#work.then(task);
    this.#work = result.catch(() => undefined);
    return result;
  }

  #prompt(prompt: PiPrompt): Promise<void> {
    // Not awaited, but its calls to stop happen before the next line, while `#latest` is still the
    // earlier run. If A is at work and B waits when C arrives, B is stopped before it began: its
    // `perform` skips the prompt and still reports `agent_settled`.
    void this.stopRun();
    const run = new Run(this.#session, prompt, this.#extension.aliases);
    this.#latest = run;
    return this.#inOrder(async () => {
      this.#running = run;
      await run.perform(() => this.#tellSessionId());
      this.#running = undefined;
      // A newer prompt may have taken the place meanwhile, and must stay reachable for a stop or
      // steering.
      if (this.#latest === run) this.#latest = undefined;
    });
  }

  #tellSessionId(): void {
    if (this.#toldSessionId) return;
    this.#toldSessionId = this.storedSessionId;
    if (this.#toldSessionId) send({ type: 'session_id_update', sessionId: this.#toldSessionId });
  }

  async #applyModel(): Promise<void> {
    const model = this.#models.find(this.#settings.model);
    await this.#session.setModel(model);
    // A model without reasoning has turned it off.
    this.#session.setThinkingLevel(this.#settings.thinkingLevel);
    // Changed only after the session has taken the model: if `setModel` fails, the variable still
    // names the API of the former one.
    process.env.VELTO_PI_MODEL_API = model.api;
  }

  /** Nothing when the conversation is short enough. As a failure it would hold up the plan that waits for this. */
  async #compact(customInstructions: string | undefined): Promise<CompactionSummary | undefined> {
    try {
      const { summary, firstKeptEntryId, tokensBefore } = await this.#session.compact(customInstructions);
      return { summary, firstKeptEntryId, tokensBefore };
    } catch (error) {
      // The error is told apart by its text alone. These two cases count as success with an empty
      // result; any other failure reaches the host through `#respond`.
      if (/^(?:Nothing to compact|Already compacted)/.test(messageOf(error))) return undefined;
      throw error;
    }
  }

  async #respond(request: HostRequest & { id: string }): Promise<void> {
    const head = { type: `${request.type}_result`, id: request.id } as const;
    try {
      send({ ...head, success: true, ...(await this.#resultOf(request)) });
    } catch (error) {
      send({ ...head, success: false, errorMessage: messageOf(error) });
    }
  }

  async #resultOf(request: HostRequest): Promise<RequestResults[HostRequest['type']]> {
    switch (request.type) {
      case 'ensure_session_ready':
        return { sessionId: this.storedSessionId };
      case 'compact':
        return { result: await this.#inOrder(() => this.#compact(request.customInstructions)) };
      case 'set_auto_compaction':
        this.#session.setAutoCompactionEnabled(request.enabled);
        return { enabled: request.enabled };
      case 'update_runtime_config':
        this.#settings.model = request.model;
        this.#settings.miniModel = request.miniModel;
        // Queued, because `configure` unregisters the provider that a run at work may be using.
        await this.#inOrder(() => {
          this.#models.configure(request);
          return this.#applyModel();
        });
        return { updated: true };
      case 'mini_completion':
        return { text: (await this.#askOnce({ prompt: request.prompt })).text };
      case 'llm_query':
        return { result: await this.#askOnce(request.request) };
    }
  }

  /**
   * Not queued, so a question can be answered while a run is at work. Empty names fall through as
   * missing ones do: with '' in the request and no mini model, the chat's model answers.
   */
  #askOnce(request: LLMQueryRequest) {
    return askOnce(this.#models, request.model || this.#settings.miniModel || this.#settings.model, request);
  }
}
