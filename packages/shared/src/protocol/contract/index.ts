import type { ApplicationContract } from './application.ts';
import type { AutomationContract } from './automation.ts';
import type { CanvasContract } from './canvas.ts';
import type { FilesContract } from './files.ts';
import type { MessagingContract } from './messaging.ts';
import type { NotByPagesContract } from './not-by-pages.ts';
import type { OnboardingContract } from './onboarding.ts';
import type { OrganisingContract } from './organising.ts';
import type { SessionsContract } from './sessions.ts';
import type { SettingsContract } from './settings.ts';
import type { ToolsContract } from './tools.ts';
import type { WorkspacesContract } from './workspaces.ts';

/**
 * What each request takes and answers. The windows' `CHANNEL_MAP` and the server's `handle` both read this table,
 * so a channel without a row, a call with other arguments or a handler with another answer does not compile.
 */
interface RpcContract
  extends
    ApplicationContract,
    AutomationContract,
    CanvasContract,
    FilesContract,
    MessagingContract,
    NotByPagesContract,
    OnboardingContract,
    OrganisingContract,
    SessionsContract,
    SettingsContract,
    ToolsContract,
    WorkspacesContract {}

export type RequestChannel = keyof RpcContract;
export type RequestArgs<K extends RequestChannel> = Parameters<RpcContract[K]>;
export type RequestResult<K extends RequestChannel> = ReturnType<RpcContract[K]>;
