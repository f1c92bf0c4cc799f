import { getSessionToolDefs, type SessionToolDef, type SessionToolName } from '@velto/session-tools-core/tool-defs';
import { getBrowserToolEnabled } from '../../config/settings.ts';
import { FEATURE_FLAGS } from '../../feature-flags.ts';

/** The tools without a handler that the backends bring themselves, and when they do. */
const BROUGHT_BY_BACKENDS: Partial<Record<SessionToolName, () => boolean>> = {
  browser_tool: getBrowserToolEnabled,
  call_llm: () => true,
  spawn_session: () => true,
};

/** The session tools that an agent really gets. Tool lists and prompts both ask here, so that they can't disagree. */
export function getOfferedSessionTools(profile?: string): SessionToolDef[] {
  return getSessionToolDefs({ includeDeveloperFeedback: FEATURE_FLAGS.developerFeedback, profile }).filter(
    ({ name, handler }) => handler !== undefined || BROUGHT_BY_BACKENDS[name]?.(),
  );
}

export const isSessionToolOffered = (name: SessionToolName, profile?: string): boolean =>
  getOfferedSessionTools(profile).some((tool) => tool.name === name);
