import type { Page, PageDialog, PageSending } from '../../shell/types.ts';
import { type Chat, keep } from './chat.ts';
import { ACT_MS, decide, PRESS_MS } from './decide.ts';
import { headlineOf, readable } from './readable.ts';
import { changesNothing, readSending, type Sending } from './sending.ts';

/** A browser window until its user goes on there by themselves. */
interface Window {
  page?: Page;
  /** Whose agent has done something there. */
  chat?: Chat;
  opener?: Window;
  /** When the user pressed something there. */
  pressedAt: number;
  /** What its page sent by itself before the agent's first act. */
  own: Sending[];
  /** The addresses that were open there. */
  pages: string[];
  endedAt: number;
}

interface SendGateHost {
  /** Completes when all has been heard that a page has told so far. */
  hear(page: Page): Promise<unknown>;
  /** Pages switch off the button of a form that is under way, and nothing could press it again. */
  freeForm(page: Page): void;
  close(page: Page): void;
}

/** What comes later after a press of the user the page sends by itself. */
const LOAD_MS = 3000;

/** Of what is kept to know it again. */
const LONGEST = 20_000;

const newWindow = (pressedAt = -Infinity): Window => ({ pressedAt, own: [], pages: [], endedAt: Infinity });

/** Lets nothing out of the windows in which an agent has acted that nobody has allowed. */
export class SendGate {
  /** A page that is being closed may still send something. */
  readonly #windows = new WeakMap<Page, Window>();
  /** Those in which agents have acted: the workers that their pages began outlive them. */
  readonly #acted: Window[] = [];
  readonly #ownOfWorkers: Sending[] = [];
  readonly #host: SendGateHost;
  /** In whichever window. */
  #pressedAt = -Infinity;

  constructor(host: SendGateHost) {
    this.#host = host;
  }

  /** Before an agent does something. Completes when the page can't say a word unheard. */
  async begin(page: Page, chat: Chat, act?: { texts: string[]; isScript: boolean }): Promise<void> {
    const window = this.#windowOf(page);
    if (act) {
      if (!window.chat) keep(this.#acted, window);
      Object.assign(window, { chat, page });
      chat.begin(act.texts, act.isScript);
    }
    // Since it was held, the user has changed to Execute.
    if (!chat.isAsking()) chat.answerAll(true);
    await page.holdMessages(window.chat?.isAsking() ?? false);
  }

  /** What a script has left in a page in Execute must not go on in Explore. */
  modeChanged(chat: Chat): void {
    for (const { page, endedAt, chat: owner } of this.#acted) {
      if (owner === chat && endedAt === Infinity) void page?.holdMessages(chat.isAsking());
    }
  }

  /** A script may run for a while, and what it sends last is still its doing. */
  end(page: Page): void {
    const chat = this.#windowOf(page).chat;
    if (chat) chat.act.at = Date.now();
  }

  /** A window that a page opened is held like its opener. */
  inherit(page: Page, opener: Page): void {
    const from = this.#windowOf(opener);
    const window = { ...from, page, opener: from, own: [...from.own], pages: [...from.pages] };
    this.#windows.set(page, window);
    if (!window.chat) return;
    keep(this.#acted, window);
    void page.holdMessages(window.chat.isAsking());
  }

  forget(page: Page): void {
    const window = this.#windowOf(page);
    window.endedAt = Date.now();
    window.chat?.drop(window);
  }

  noteUsersPress(page: Page): void {
    this.#windowOf(page).pressedAt = this.#pressedAt = Date.now();
  }

  noteRiskyPress(page: Page): void {
    const act = this.#windowOf(page).chat?.act;
    if (act?.isScript) act.isRisky = true;
  }

  /** After a page has come. Opened by the user, it is theirs. */
  noteOpened(page: Page, isUsers: boolean): void {
    const window = this.#windowOf(page);
    window.chat?.drop(window);
    if (!isUsers) return;
    window.endedAt = Date.now();
    this.#windows.set(page, newWindow(window.pressedAt));
    void page.holdMessages(false);
  }

  /** Whether the user has just pressed something there. */
  isUsers = (page: Page): boolean => Date.now() - this.#windowOf(page).pressedAt < PRESS_MS;
  isActAllowed = (page: Page): boolean => this.#windowOf(page).chat?.act.isAllowed ?? false;

  isWaiting(page: Page): boolean {
    const window = this.#windowOf(page);
    return window.chat?.isWaiting(window) ?? false;
  }

  holdDialog(page: Page, { message, answer }: PageDialog): void {
    const window = this.#windowOf(page);
    window.chat?.hold({
      view: { action: 'answer', label: message, url: page.url() },
      window,
      isRefused: false,
      answer,
    });
  }

  readonly take = async (request: PageSending): Promise<void> => {
    try {
      const act = request.page && this.#windowOf(request.page).chat?.act;
      // What a script has pressed decides about what is only read, too, and is told on another line.
      if (request.method === 'GET' && act?.isScript && Date.now() - act.at < ACT_MS)
        await this.#host.hear(request.page!);
      this.#judge(request);
    } catch (error) {
      // What can't be read, such as endlessly nested data, is no reason to stop a page of the user's own.
      request.answer(!this.#findWindow(request).chat?.isAsking());
      throw error;
    }
  };

  #windowOf(page: Page): Window {
    const known = this.#windows.get(page) ?? newWindow();
    this.#windows.set(page, known);
    return known;
  }

  /** For a worker it is the one in which an agent acted last while it ran. */
  #findWindow({ page, since = 0 }: PageSending): Window {
    if (page) return this.#windowOf(page);
    const latest = this.#acted
      .filter(({ endedAt }) => since < endedAt)
      .reduce<Window | undefined>((a, b) => (a && a.chat!.act.at > b.chat!.act.at ? a : b), undefined);
    const { chat, own = [], pages = [] } = latest ?? {};
    return { ...newWindow(this.#pressedAt), chat, own: [...own, ...this.#ownOfWorkers], pages };
  }

  #judge(request: PageSending): void {
    const { page, kind, method, url, headers, body, answer } = request;
    const window = this.#findWindow(request);
    const { chat, own, pages, pressedAt } = window;
    if (page && /^https?:/.test(page.url()) && page.url() !== pages.at(-1)) keep(pages, page.url());
    if (kind === 'line') return void chat?.noteRefused(method);
    const sending = readSending({ method, url, headers, body });
    if (!chat) {
      const isByItself = Date.now() - pressedAt > LOAD_MS && !changesNothing(sending) && (body ?? '').length < LONGEST;
      if (isByItself) keep(page ? own : this.#ownOfWorkers, sending);
    }
    if (!chat?.isAsking()) return answer(true);
    const { act, allowed, allowedKinds, typed } = chat;
    const past = {
      actedAt: act.at,
      isActAllowed: act.isAllowed,
      isActRisky: act.isRisky,
      pressedAt,
      own,
      pages,
      allowed,
      allowedKinds,
      typed,
    };
    const decision = decide(past, { sending, text: body, isAwaited: kind !== 'beacon' }, Date.now());
    if (decision === 'send') return answer(true);
    const isRefused = decision === 'refuse' || kind === 'document';
    if (isRefused) answer(false);
    // A window that was opened for a form stays empty, and the agent's next command would go there.
    const isEmpty = kind === 'document' && window.opener !== undefined && page?.url() === 'about:blank';
    if (isEmpty && page) this.#host.close(page);
    if (decision === 'refuse') return chat.noteRefused(headlineOf(sending));
    const view = { action: 'send' as const, label: headlineOf(sending), url, content: readable(sending) };
    const owner = (isEmpty && window.opener) || window;
    const beforeRepeat = () => page && !isEmpty && this.#host.freeForm(page);
    chat.hold({ view, window: owner, sending, isRefused, answer: isRefused ? () => {} : answer, beforeRepeat });
  }
}
