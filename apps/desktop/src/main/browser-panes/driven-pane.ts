import type { PageOperations } from '@velto/session-tools-core/browser-pane-fns';
import type { BrowserInstanceInfo } from '@velto/shared/protocol/host';
import type { CDPSession, Page as DriverPage } from 'puppeteer-core';
import type { Page } from '../shell/types.ts';
import type { PaneFocus } from './pane-focus.ts';
import type { PaneLogs } from './pane-logs.ts';
import type { PaneSnapshots } from './pane-snapshot.ts';
import type { PaneWorld, WorldListener } from './pane-world.ts';

/** A browser window, as the operations on its page see it. */
export interface DrivenPane extends WorldListener {
  readonly window: Page;
  readonly hasDisplay: boolean;
  readonly logs: PaneLogs;
  readonly focus: PaneFocus;
  readonly info: BrowserInstanceInfo;
  readonly lastAction: { name: keyof PageOperations; succeeded: boolean } | undefined;
  /** What the page has asked during the latest command, and was told no. */
  readonly refusedQuestion: string | undefined;
  /** Whether the user's own keys go to this page. */
  isInFront(): Promise<boolean>;
}

export interface DrivenPage {
  pane: DrivenPane;
  page: DriverPage;
  session: CDPSession;
  world: PaneWorld;
  snapshots: PaneSnapshots;
}
