import { canIsolateScripts } from '@velto/session-tools-core/runtime/filesystem-isolation';
import { declaresPackages } from '@velto/session-tools-core/runtime/script-run';
import { getPermissionMode } from '../../permissions/mode-manager.ts';
import { hasApprovals } from '../../permissions/permission-manager.ts';
import { isRecord } from '../../utils/is-record.ts';
import type { ToolInput } from './input.ts';

/** Not another connection, whose agent may ask nobody, and no labels, which start automations. */
const PLAIN_SPAWN_FIELDS: ReadonlySet<string> = new Set(
  [
    'help prompt name model thinkingLevel permissionMode enabledSourceSlugs workingDirectory projectId attachments',
    '_intent _displayName',
  ]
    .join(' ')
    .split(' '),
);

/** A session started so has to ask like its parent. A message with a slash in front is a command, which no check sees. */
const isPlainSpawn = (input: ToolInput) =>
  Object.keys(input).every((field) => PLAIN_SPAWN_FIELDS.has(field)) && !/^\s*\//.test(String(input.prompt));

/** The user runs such a block with one click, on a card that shows no more than the first lines of its prompt. */
const preparesFreerBlock = ({ steps, edits }: ToolInput) =>
  [steps, edits].flat().some((block) => isRecord(block) && block.permission_mode === 'execute');

const doesAsTold = (sessionId: string) => getPermissionMode(sessionId) === 'allow-all' || hasApprovals(sessionId);

const SESSION_TOOLS: ReadonlyMap<string, (input: ToolInput) => boolean> = new Map([
  ['spawn_session', (input) => !isPlainSpawn(input)],
  ['build_process', preparesFreerBlock],
  ['edit_canvas', preparesFreerBlock],
  ['transform_data', (input) => declaresPackages(input) || !canIsolateScripts()],
  ['send_agent_message', ({ sessionId }) => doesAsTold(String(sessionId).trim())],
  // The steps of a flow do as they are told, if it says nothing else.
  ['run_flow', ({ input, params }) => Boolean(input) || Object.keys(params ?? {}).length > 0],
  // Every agent reads the user's notes.
  ['update_user_preferences', ({ notes }) => Boolean(notes)],
]);

/**
 * Whether a call could do anything, by what it is given to run or to tell to others that need not ask. "Always allow"
 * for its tool must not stand for it, or it would allow everything.
 */
export function actsFreely(toolName: string, input: ToolInput): boolean {
  const [, name = ''] = /^mcp__session__(.*)$/.exec(toolName) ?? [];
  return SESSION_TOOLS.get(name)?.(input) ?? false;
}
