import { getSessionToolDefs } from '@velto/session-tools-core/tool-defs';
import type { BackendToolName, SessionToolDef, SessionToolName } from '@velto/session-tools-core/tool-table';
import { getBrowserToolEnabled } from '../../config/settings.ts';
import { FEATURE_FLAGS } from '../../feature-flags.ts';

/** When the backends bring the tools that are theirs. */
const BROUGHT_BY_BACKENDS: Record<BackendToolName, () => boolean> = {
  browser_tool: getBrowserToolEnabled,
  call_llm: () => true,
  spawn_session: () => true,
};

/** The session tools that an agent really gets. Tool lists and prompts both ask here, so that they can't disagree. */
export function getOfferedSessionTools(profile?: string): SessionToolDef[] {
  return getSessionToolDefs({ includeDeveloperFeedback: FEATURE_FLAGS.developerFeedback, profile }).filter(
    ({ name, handler }) => handler !== undefined || BROUGHT_BY_BACKENDS[name as BackendToolName](),
  );
}

export const isSessionToolOffered = (name: SessionToolName, profile?: string): boolean =>
  getOfferedSessionTools(profile).some((tool) => tool.name === name);
