import { messageOf } from '../../utils/message-of.ts';
import { findHeldMessages, type WrittenMessage } from '../backend/held-messages.ts';
import type { BackendConfig, ChatOptions } from '../backend/types.ts';
import { EarlierConversation } from './earlier-conversation.ts';
import { resolveMentions, skillDirective, unresolved, type SkillMentionResolution } from './skill-mentions.ts';

/** In place of a long message that the model would otherwise have once more for each time that it is sent. */
function answerAgain(message: string): string {
  // Others may stand between.
  const start = message.slice(0, Math.min(60, message.length / 2)).toWellFormed();
  return `The user has sent an earlier message once more, word for word, since they got no whole answer to it. It stands above and begins with "${start}": answer it now.`;
}

/** What a message comes to before a model gets it, and what is remembered of it while its turn runs. */
export class TurnWords {
  readonly #config: BackendConfig;
  readonly #workingDirectory: () => string;
  readonly #debug: (message: string) => void;
  readonly #earlier: EarlierConversation;
  #current: string | null = null;
  #isFromUser = false;

  constructor(config: BackendConfig, workingDirectory: () => string, debug: (message: string) => void) {
    this.#config = config;
    this.#workingDirectory = workingDirectory;
    this.#debug = debug;
    this.#earlier = new EarlierConversation(config);
  }

  /** The running turn's message. */
  get current(): string | null {
    return this.#current;
  }

  get isFromUser(): boolean {
    return this.#isFromUser;
  }

  get recoveryContext(): string | null {
    return this.#earlier.recoveryContext();
  }

  read(message: string, { isRetry, skillSlugs }: ChatOptions = {}): SkillMentionResolution {
    if (isRetry) return unresolved(message);
    const { workspace, session } = this.#config;
    const workingDirectory = this.#workingDirectory();
    return resolveMentions(message, {
      workspaceRoot: workspace.rootPath ?? workingDirectory,
      projectRoot: session?.workingDirectory,
      workingDirectory: session?.workingDirectory ?? workingDirectory,
      extraSkillSlugs: skillSlugs ?? [],
      onDebug: this.#debug,
    });
  }

  /** Answers what the model gets, with all that has to stand before it. */
  begin(message: string, { skillPaths, cleanMessage }: SkillMentionResolution, options: ChatOptions): string {
    // A retry inside a turn carries recovery text; a source activation must still repeat the user's own words.
    if (!options.isRetry) {
      this.#earlier.beginTurn(message);
      this.#current = cleanMessage;
      this.#isFromUser = options.isFromUser === true;
    }
    const parts = [
      this.#earlier.takeBranchSeed(),
      this.#earlier.takeTransferSummary(),
      options.context,
      skillDirective(skillPaths),
      options.isHeld ? answerAgain(cleanMessage) : cleanMessage,
    ];
    return parts.filter(Boolean).join('\n\n');
  }

  end({ isRetry }: ChatOptions): void {
    if (!isRetry) this.#current = null;
  }

  /** Which of the messages the model has before it, however they ended. */
  async findHeld(messages: WrittenMessage[], conversation?: () => Promise<string | undefined>) {
    try {
      const file = await conversation?.();
      if (!file) return new Set<WrittenMessage>();
      // The model was given their mentions in words.
      const given = new Map(
        messages.map((written) => [{ ...written, text: this.read(written.text).cleanMessage }, written]),
      );
      const held = await findHeldMessages(file, [...given.keys()]);
      return new Set([...held].map((one) => given.get(one)!));
    } catch (error) {
      // Told twice is better than not at all.
      this.#debug(`The stored conversation could not be read: ${messageOf(error)}`);
      return new Set<WrittenMessage>();
    }
  }
}
