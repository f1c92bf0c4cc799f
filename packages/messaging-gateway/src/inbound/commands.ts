/*
 * Turns slash commands into actions on the chat's binding and its session, and tells people in
 * unbound private chats how to begin. A message is parsed, looked up in a table, judged by that
 * command's own access check and only then run; the text that comes back is sent as the reply. The
 * boolean result tells the caller whether the message is finished with or still has to go further.
 * Refusals take one common path, which sends them to the rejections.
 */
import type { PlatformId } from '@velto/shared/protocol/messaging';
import { messageOf } from '@velto/shared/utils/message-of';
import type { ChatAdapter, IncomingMessage } from '../adapters/contract.ts';
import { chatOf, reply } from '../chat.ts';
import { displayName, findSession, type GatewayContext } from '../context.ts';
import { explainUnsaved, UnsavedChangeError } from '../stores/unsaved-change.ts';
import {
  evaluateChatCommandAccess,
  evaluatePreBindingAccess,
  evaluateSessionAccess,
  type AccessVerdict,
} from './access.ts';
import { runBindCommand } from './bind-command.ts';
import { runPairCommand, type PairingConsumer } from './pair-command.ts';
import { Rejections } from './rejections.ts';

const UNBOUND_REPLY = `No session bound to this chat.

/new [name] — start a new session
/bind — connect to an existing session
/pair <code> — redeem a pairing code from the app
/help — show all commands`;

const helpText = (platform: PlatformId) => `Commands:
/new [name] — create + bind new session
/bind — ${platform === 'whatsapp' ? 'list recent sessions (then use /bind <number>)' : 'pick from recent sessions'}
/bind <id> — bind to specific session
/pair <code> — redeem an app-generated pairing code
/unbind — disconnect this chat
/status — show current binding
/stop — abort current agent run
/help — show this message`;

/**
 * One row of the command table. The access check has to pass before run is called, and an
 * undefined result from run means that nothing is left to say, as when /bind has sent buttons.
 */
interface Command {
  access: typeof evaluateChatCommandAccess;
  /** Gives the reply. */
  run(message: IncomingMessage, argument: string, adapter: ChatAdapter): string | Promise<string | undefined>;
}

/** The code is the sender's proof. */
const anyPerson: Command['access'] = ({ senderIsBot }) => (senderIsBot ? 'bot-sender' : undefined);

/**
 * " /BIND  S2 " gives the word "/bind" and the argument "S2": only the word is put in lower case,
 * since ids and names may depend on case. The word runs to the first white space, so anything
 * attached to it belongs to it.
 */
function parseCommand(text: string): { word: string; argument: string } | undefined {
  const [word] = /^\/\S+/.exec(text.trim()) ?? [];
  return word ? { word: word.toLowerCase(), argument: text.trim().slice(word.length).trim() } : undefined;
}

/** Answers slash commands, and chats that are bound to no session. */
export class Commands {
  readonly #context: GatewayContext;
  readonly #rejections: Rejections;
  /**
   * Keyed by the word in lower case, with its slash. Partial makes every lookup possibly
   * undefined, so the unknown command has to be handled.
   */
  readonly #table: Partial<Record<string, Command>>;

  constructor(context: GatewayContext, pairing: PairingConsumer) {
    this.#context = context;
    this.#rejections = new Rejections(context);
    // /new and /bind, which choose a session, share one check; /unbind, /status and /stop, which
    // act on the present binding, share another. A new command needs its check chosen here, as
    // nothing else guards it.
    this.#table = {
      '/new': { access: evaluateSessionAccess, run: (message, name) => this.#new(message, name) },
      '/bind': {
        access: evaluateSessionAccess,
        run: (message, argument, adapter) => runBindCommand(context, adapter, message, argument),
      },
      '/pair': { access: anyPerson, run: (message, code) => runPairCommand(context, pairing, message, code) },
      '/unbind': { access: evaluateChatCommandAccess, run: (message) => this.#unbind(message) },
      '/status': { access: evaluateChatCommandAccess, run: (message) => this.#status(message) },
      '/stop': { access: evaluateChatCommandAccess, run: (message) => this.#stop(message) },
      '/help': { access: evaluatePreBindingAccess, run: ({ platform }) => helpText(platform) },
    };
  }

  /** True when the message is dealt with: a command has run, or its sender was refused. */
  async handleCommand(adapter: ChatAdapter, message: IncomingMessage): Promise<boolean> {
    const { config, bindings, log } = this.#context;
    const parsed = parseCommand(message.text);
    if (!parsed) return false;
    // A parsed word starts with a slash, so it can't hit a name that the table object inherits,
    // such as "constructor".
    const command = this.#table[parsed.word];
    const binding = bindings.findByChannel(message);
    // False hands the message back to the caller. Without a binding that happens at once; with
    // one, only when the sender passes the check, while a refused sender gives true and the text
    // stops here.
    if (!command) {
      // In a bound chat an unknown command is one of the agent's own.
      return binding !== undefined && this.#refuse(adapter, message, evaluatePreBindingAccess(message, config.get()));
    }

    const fields = { ...chatOf(message), senderId: message.senderId, command: parsed.word };
    log.info('handling chat command', { event: 'command_received', ...fields });
    // The check comes before the command runs, and a refusal counts as dealt with. In an unbound
    // chat the binding's settings are undefined.
    if (await this.#refuse(adapter, message, command.access(message, config.get(), binding?.config))) return true;
    // The async wrapper turns a synchronous throw, say from #unbind, into a rejection, so one
    // catch covers every command.
    const run = async () => command.run(message, parsed.argument, adapter);
    const answer = await run().catch(explainUnsaved);
    if (answer) await reply(adapter, message, answer);
    return true;
  }

  /** What is no command, in a chat without a binding. In a group it was meant for somebody else. */
  async handleUnbound(adapter: ChatAdapter, message: IncomingMessage): Promise<void> {
    if (message.isGroup) return;
    const verdict = evaluatePreBindingAccess(message, this.#context.config.get());
    // The hint goes only to somebody who passes the check; others get what the rejections decide.
    if (!(await this.#refuse(adapter, message, verdict))) await reply(adapter, message, UNBOUND_REPLY);
  }

  /**
   * Gives true when there was a verdict, after it has been carried out. The binding is looked up
   * only for the verdict about its own list, and other verdicts go without one.
   */
  async #refuse(adapter: ChatAdapter, message: IncomingMessage, verdict: AccessVerdict): Promise<boolean> {
    const binding = verdict === 'not-on-binding-allowlist' ? this.#context.bindings.findByChannel(message) : undefined;
    if (verdict) await this.#rejections.execute(adapter, message, verdict, binding);
    return verdict !== undefined;
  }

  async #new(message: IncomingMessage, name: string): Promise<string> {
    const { sessions, bindings, workspaceId, log } = this.#context;
    try {
      // A bare "/new" leaves an empty string, which is passed on as undefined and not as a name.
      const session = await sessions.createSession(workspaceId, { name: name || undefined });
      bindings.bind(workspaceId, session.id, message, message.senderName);
      const fields = { sessionId: session.id, ...chatOf(message) };
      log.info('session created and bound from chat', { event: 'session_created_from_chat', ...fields });
      return `Created "${displayName(session)}" — you're connected. Just type to start.`;
    } catch (failure) {
      // This error is passed on, because handleCommand gives it to explainUnsaved. Any other
      // failure is logged and answered right here.
      if (failure instanceof UnsavedChangeError) throw failure;
      const error = messageOf(failure);
      log.error('failed to create session from chat', { event: 'session_create_failed', ...chatOf(message), error });
      return `Failed to create session: ${error}`;
    }
  }

  #unbind(message: IncomingMessage): string {
    return this.#context.bindings.unbind(message) ? 'Disconnected from session.' : 'No session is bound to this chat.';
  }

  #status(message: IncomingMessage): string {
    const binding = this.#context.bindings.findByChannel(message);
    if (!binding) return 'No session bound. Use /bind, /new, or /pair.';
    const { sessionId: id, config } = binding;
    // With || and not ??, an empty name falls back to the id too, as does a session that can't be
    // found.
    const name = findSession(this.#context, id)?.name || id;
    return `Bound to "${name}"\nApproval: ${config.approvalChannel}\nResponse mode: ${config.responseMode}`;
  }

  async #stop(message: IncomingMessage): Promise<string> {
    const binding = this.#context.bindings.findByChannel(message);
    if (!binding) return 'No session bound.';
    // The reply says it here already; only the session's other chats are still to hear of the stop.
    this.#context.awaitingAnswer.delete(binding.id);
    // A false result and a thrown error both lead to the last reply, so the sender can't tell them
    // apart.
    try {
      if (await this.#context.sessions.stopFromChat(binding.sessionId)) return 'Stopped.';
    } catch {
      // A session that is gone has nothing at work either.
    }
    return 'Nothing to stop.';
  }
}
