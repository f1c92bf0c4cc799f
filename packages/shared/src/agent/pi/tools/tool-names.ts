/** The server's tools and their fields, in the words that the rest of the application uses. */
import { homedir } from 'node:os';
import { isAbsolute, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { ToolInput } from '../protocol.ts';

export const PI_TOOL_NAME_MAP: ReadonlyMap<string, string> = new Map(
  Object.entries({
    bash: 'Bash',
    read: 'Read',
    write: 'Write',
    edit: 'Edit',
    grep: 'Grep',
    find: 'Find',
    ls: 'Ls',
    multi_edit: 'MultiEdit',
    web_fetch: 'WebFetch',
    web_search: 'WebSearch',
    notebook_edit: 'NotebookEdit',
    glob: 'Glob',
    task: 'Task',
  }),
);

export const TOOL_DISPLAY_NAMES: ReadonlyMap<string, string> = new Map(
  Object.entries({
    Bash: 'Run Command',
    Read: 'Read File',
    Write: 'Write File',
    Edit: 'Edit File',
    Glob: 'Search Files',
    Find: 'Search Files',
    Grep: 'Search Content',
    Ls: 'List Directory',
  }),
);

const PATH_TOOLS: ReadonlySet<string> = new Set(['Edit', 'Write', 'Read', 'Glob', 'Grep']);

export const resolveToolName = (raw: string): string => PI_TOOL_NAME_MAP.get(raw) ?? raw;

/** The server's own fields win: they are what runs, so another field must not be what is judged or shown. */
export function normalizeToolInput(toolName: string, args: ToolInput): ToolInput {
  if (!PATH_TOOLS.has(toolName)) return args;
  const { path, ...rest } = args;
  const input: ToolInput = path === undefined ? rest : { ...rest, file_path: path };
  if (toolName !== 'Edit') return input;
  // The server passes over `changes`, and a window would show them in place of the edits.
  const { oldText, newText, changes: _changes, ...edit } = input;
  const first = ((Array.isArray(edit.edits) && edit.edits[0]) || { oldText, newText }) as ToolInput;
  return {
    ...edit,
    ...(typeof first.oldText === 'string' && { old_string: first.oldText }),
    ...(typeof first.newText === 'string' && { new_string: first.newText }),
  };
}

/** The way back, for an input that the checks have passed. */
export function toServerInput(toolName: string, input: ToolInput): ToolInput {
  if (!PATH_TOOLS.has(toolName)) return input;
  const { file_path: path, old_string: _old, new_string: _new, ...rest } = input;
  return path === undefined ? rest : { ...rest, path };
}

/** The file that the library would take a path to mean, so that the file that is judged is the one that is touched. */
export function resolveToolPath(path: string, cwd: string): string {
  const plain = path.replaceAll(/[\u00A0\u2000-\u200A\u202F\u205F\u3000]/g, ' ').replace(/^@/, '');
  if (plain.startsWith('file://')) return resolveToolPath(fileURLToPath(plain), cwd);
  const expanded = plain.replace(/^~(?=$|[/\\])/, () => homedir());
  return isAbsolute(expanded) ? resolve(expanded) : resolve(cwd, expanded);
}
