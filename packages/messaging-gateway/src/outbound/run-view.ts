import { nameTool } from '@velto/core/tool-names';
import type { SessionEventOf } from '@velto/shared/protocol/sessions';

export type RunEvent = SessionEventOf<'text_delta' | 'text_complete' | 'tool_start' | 'tool_result'>;

/** How one run of an agent shows in one chat. Each run has a view of its own, so none inherits the text of another. */
export interface RunView {
  handle(event: RunEvent): void;
  /** Sends what is still owed of the answer, or what is to be said in place of one. */
  finish(wordlessEnd?: string): void;
  /** The run has failed: of its answer only what was finished counts. */
  abandon(): void;
  /** Before a request to the user: what comes after it must not appear above it, where nobody looks any more. */
  makeWay?(): void;
}

export const toolLabel = ({ toolDisplayName, toolName, toolDisplayMeta }: SessionEventOf<'tool_start'>): string =>
  `🔧 ${toolDisplayName || nameTool(toolName, toolDisplayMeta) || 'tool'}`;
