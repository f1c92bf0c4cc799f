import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { CDPSession } from 'puppeteer-core';
import {
  BROWSER_LIVE_FX_BORDER,
  getBrowserLiveFxCornerRadii,
  resolveBrowserLiveFxBorder,
} from '../../shared/browser-live-fx.ts';
import { DEEPLINK_SCHEME } from '../host/identity.ts';

export interface PageLook {
  title: string;
  favicon: string | null;
  themeColor: string | null;
}

const INPUTS = ['pointerdown', 'keydown', 'click'] as const;
export type InputType = (typeof INPUTS)[number];

export interface WorldListener {
  onLook(look: PageLook): void;
  onFocus(): void;
  /** The page is about to open the browser's dialog for printing. */
  onPrint(): void;
  /**
   * A key or a button was pressed, by the user or by an agent's command; never by a script. Frames of other sites are
   * silent.
   */
  onInput(type: InputType): void;
  /** A script pressed what bears this label, or sent its form. */
  onScriptPress(label: string): void;
  /** The page opened a link that leads into the application. */
  onLink(link: string): void;
}

const WORLD = 'velto-pane';
const BINDING = 'tellPane';
const SCRIPT_PRESS = 'pressed ';
const { color, boxShadow } = resolveBrowserLiveFxBorder('#8b5cf6');
const PLATFORM = (['darwin', 'win32', 'linux'] as const).find((name) => name === process.platform) ?? 'other';
const { topLeft, topRight, bottomRight, bottomLeft } = getBrowserLiveFxCornerRadii(PLATFORM);
const FRAME_STYLE = [
  `border: ${BROWSER_LIVE_FX_BORDER.width} solid ${color}`,
  `border-radius: ${topLeft} ${topRight} ${bottomRight} ${bottomLeft}`,
  `box-shadow: ${boxShadow}`,
].join('; ');
const SCRIPT = readFileSync(join(import.meta.dirname, 'pane-frame.js'), 'utf8').replace('export default ', '');

/** Our own script in a foreign page: it draws the agent's frame and the labels, and tells how the page looks. */
export class PaneWorld {
  readonly #session: CDPSession;
  #contextId: number | undefined;

  constructor(session: CDPSession) {
    this.#session = session;
  }

  async start(
    mainFrameId: string,
    { onLook, onFocus, onPrint, onInput, onScriptPress, onLink }: WorldListener,
  ): Promise<void> {
    const session = this.#session;
    session.on('Runtime.executionContextCreated', ({ context }) => {
      if (context.name === WORLD && context.auxData?.frameId === mainFrameId) this.#contextId = context.id;
    });
    session.on('Runtime.bindingCalled', ({ name, payload }) => {
      if (name !== BINDING) return;
      const input = INPUTS.find((type) => type === payload);
      if (payload === 'focus') onFocus();
      else if (payload === 'beforeprint') onPrint();
      else if (input) onInput(input);
      else if (payload.startsWith(SCRIPT_PRESS)) onScriptPress(payload.slice(SCRIPT_PRESS.length));
      else if (payload.startsWith(`${DEEPLINK_SCHEME}:`)) onLink(payload);
      else onLook(JSON.parse(payload) as PageLook);
    });
    const source = `(${SCRIPT})('${BINDING}', ${JSON.stringify(FRAME_STYLE)}, ${JSON.stringify(DEEPLINK_SCHEME)})`;
    await Promise.all([
      session.send('Page.enable'),
      session.send('Runtime.enable'),
      session.send('Runtime.addBinding', { name: BINDING, executionContextName: WORLD }),
      session.send('Page.addScriptToEvaluateOnNewDocument', { source, worldName: WORLD, runImmediately: true }),
    ]);
  }

  /** Answers nothing between two documents. */
  async call(name: 'showFrame' | 'showLabels' | 'hasFocus' | 'freeForm', argument?: unknown): Promise<unknown> {
    if (this.#contextId === undefined) return undefined;
    const expression = `pane.${name}(${JSON.stringify(argument)})`;
    const answer = await this.#session
      .send('Runtime.evaluate', { expression, contextId: this.#contextId })
      .catch(() => undefined);
    return answer?.result.value;
  }
}
