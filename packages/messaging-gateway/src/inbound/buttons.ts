/*
 * Takes a button press from its id to an effect: the id is split into an action and a subject, the
 * presser is judged, and the action goes to the bind step, the plans or the permissions. Whatever
 * text comes back is sent to the chat as the reply. A refused press ends with the rejections and
 * reaches none of these.
 */
import type { ButtonPress, ChatAdapter } from '../adapters/contract.ts';
import { reply } from '../chat.ts';
import type { GatewayContext } from '../context.ts';
import type { Prompts } from '../prompts/index.ts';
import { explainUnsaved } from '../stores/unsaved-change.ts';
import { evaluateAnswerAccess } from './access.ts';
import { bindChat } from './bind-command.ts';
import { Rejections } from './rejections.ts';

/** The ids are "bind:<session>", "perm:<allow|deny>:<request>" and "plan:<accept|compact>:<token>". */
const BUTTON_ID = /^(bind|perm:allow|perm:deny|plan:accept|plan:compact):(.+)$/;

/** Judges who pressed a button, and takes the press to the prompt that it belongs to. */
export class Buttons {
  readonly #context: GatewayContext;
  readonly #prompts: Prompts;
  readonly #rejections: Rejections;

  constructor(context: GatewayContext, prompts: Prompts) {
    this.#context = context;
    this.#prompts = prompts;
    this.#rejections = new Rejections(context);
  }

  async handle(adapter: ChatAdapter, press: ButtonPress): Promise<void> {
    // "perm:allow:r1" gives the action "perm:allow" and the subject "r1". An id of another form
    // gives neither, and the press is dropped without a reply.
    const [, action, subject] = BUTTON_ID.exec(press.buttonId) ?? [];
    if (!action || !subject) return;
    const config = this.#context.config.get();
    // A bind press is about to choose the binding, so the settings of the present one are not
    // consulted for it.
    const binding = action === 'bind' ? undefined : this.#context.bindings.findByChannel(press);
    const verdict = evaluateAnswerAccess(press, config, binding?.config);
    if (verdict) return this.#rejections.execute(adapter, press, verdict, binding);

    // Since #act is async, an error that bindChat throws synchronously also arrives here as a
    // rejection and reaches explainUnsaved.
    const answer = await this.#act(action, subject, press).catch(explainUnsaved);
    if (answer) await reply(adapter, press, answer);
  }

  async #act(action: string, subject: string, press: ButtonPress): Promise<string | undefined> {
    const { permissions, plans } = this.#prompts;
    if (action === 'bind') return bindChat(this.#context, press, subject) ?? 'Session not found.';
    if (action === 'plan:accept') return plans.accept(press, subject);
    if (action === 'plan:compact') return plans.compactThenAccept(press, subject);
    // BUTTON_ID lets only the two perm actions come this far, so false means that deny was
    // pressed.
    return permissions.answer(press, subject, action === 'perm:allow');
  }
}
