/*
 * Runs browser commands for a session and wraps that as an SDK tool. The window functions and the
 * confirmation callback come from the session's registry entry on each call, so the tool can be
 * created before they are registered. The outcome, good or bad, is returned as plain content with
 * an error flag, which the wrapper turns into content blocks.
 */
import { BROWSER_RELEASE_HINT, BROWSER_TOOL_DESCRIPTION } from '@velto/session-tools-core/browser/help';
import { errorText } from '@velto/session-tools-core/response';
import { BrowserToolSchema } from '@velto/session-tools-core/backend-tools';
import { getPermissionMode } from '../../permissions/mode-manager.ts';
import { tool } from '../claude/sdk.ts';
import { getSessionScopedToolCallbacks } from '../session-callback-registry.ts';

/** One call of the browser tool, on any backend. Never rejects. */
export async function runBrowserTool(sessionId: string, command: string | string[]) {
  try {
    // An unknown session falls back to an empty object and so ends in the same error as one
    // without browser windows.
    const {
      browserPaneFns: fns,
      confirmBrowserActionFn,
      getBrowserSignedInMarker,
    } = getSessionScopedToolCallbacks(sessionId) ?? {};
    if (!fns) throw new Error('Browser window controls are not available. This tool requires the desktop app.');
    const context = {
      // Passed as a function so that the mode is read when it is asked for, not when the command
      // starts.
      getPermissionMode: () => getPermissionMode(sessionId),
      confirmRiskyAction: confirmBrowserActionFn,
      getSignedInMarker: getBrowserSignedInMarker,
    };
    // Loaded at the first call that gets this far; a failed load is caught like any other error.
    const { executeBrowserToolCommand } = await import('@velto/session-tools-core/browser/index');
    const { output, appendReleaseHint, image } = await executeBrowserToolCommand({ command, fns, context });
    return {
      content: appendReleaseHint ? output + BROWSER_RELEASE_HINT : output,
      image: image && { data: image.data, mimeType: image.mimeType },
      isError: false,
    };
  } catch (error) {
    return { content: `Error: ${errorText(error)}`, isError: true };
  }
}

export const createBrowserTool = (sessionId: string) =>
  tool('browser_tool', BROWSER_TOOL_DESCRIPTION, BrowserToolSchema.shape, async ({ command }) => {
    const { content, image, isError } = await runBrowserTool(sessionId, command);
    const text = { type: 'text' as const, text: content };
    return { content: image ? [text, { type: 'image' as const, ...image }] : [text], isError };
  });
