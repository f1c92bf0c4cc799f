import { nameOfStored } from '@velto/core/attachment';
import { isApiSourceTool, nameTool } from '@velto/core/tool-names';
import { ENGLISH } from '@velto/shared/i18n/english';
import { readTodos, summarizeTodos } from './todos.ts';
import type { ActivityItem } from './turns.ts';

export type ToolKind = 'read' | 'edit' | 'write' | 'run' | 'search' | 'web' | 'agent' | 'steps' | 'source' | 'other';

interface ToolLabel {
  kind: ToolKind;
  /** A translation key, or none when `name` says it. */
  labelKey?: string;
  /** The tool's own name, for tools that the application has no word for. */
  name?: string;
  /** What the call is about: a path, a command, a pattern. */
  target?: string;
  /** Lines that follow the one in `target`. */
  moreLines?: number;
  /** The whole target, where `target` is cut. */
  title?: string;
}

type Input = Record<string, unknown>;

const text = (input: Input, ...names: string[]): string | undefined => {
  for (const name of names) {
    const value = input[name];
    if (typeof value === 'string' && value.trim()) return value.trim();
  }
  return undefined;
};

/** The last two parts tell files apart; the whole path stands in the tooltip. */
function shortenPath(path: string): string {
  const parts = path.split(/[\\/]/).filter(Boolean);
  const name = nameOfStored(parts.at(-1) ?? '');
  if (name !== parts.at(-1)) return name;
  return parts.length > 2 ? parts.slice(-2).join('/') : path;
}

const ofPath =
  (kind: ToolKind, labelKey: string) =>
  (input: Input): ToolLabel => {
    const path = text(input, 'file_path', 'notebook_path', 'path');
    return { kind, labelKey, target: path && shortenPath(path), title: path };
  };
function firstLine(whole: string | undefined): Pick<ToolLabel, 'target' | 'moreLines'> {
  const [target, ...rest] = whole?.split('\n') ?? [];
  return { target, ...(rest.length > 0 && { moreLines: rest.length }) };
}

const ofText =
  (kind: ToolKind, labelKey: string, ...names: string[]) =>
  (input: Input): ToolLabel => ({ kind, labelKey, ...firstLine(text(input, ...names)) });

const LABELS: Readonly<Record<string, (input: Input) => ToolLabel>> = {
  read: ofPath('read', 'tool.read'),
  edit: ofPath('edit', 'tool.edit'),
  multiedit: ofPath('edit', 'tool.edit'),
  notebookedit: ofPath('edit', 'tool.edit'),
  write: ofPath('write', 'tool.write'),
  ls: ofPath('search', 'tool.list'),
  bash: ofText('run', 'tool.run', 'command'),
  bashoutput: ofText('run', 'tool.readOutput', 'bash_id'),
  killshell: ofText('run', 'tool.stopCommand', 'shell_id'),
  grep: ofText('search', 'tool.search', 'pattern'),
  glob: ofText('search', 'tool.findFiles', 'pattern'),
  find: ofText('search', 'tool.findFiles', 'pattern'),
  webfetch: ofText('web', 'tool.fetch', 'url'),
  websearch: ofText('web', 'tool.searchWeb', 'query'),
  task: ofText('agent', 'tool.agent', 'description', 'prompt'),
  agent: ofText('agent', 'tool.agent', 'description', 'prompt'),
  taskoutput: ofText('agent', 'tool.agentOutput', 'task_id'),
  todowrite: (input) => ({ kind: 'steps', labelKey: 'tool.steps', target: summarizeTodos(readTodos(input)) }),
  skill: ofText('other', 'tool.skill', 'skill', 'command'),
};

const SESSION_TOOL = 'mcp__session__';

/** The label of one of the application's own tools, unless a newer server has more of them than this window knows. */
export function sessionLabel(toolName: string): string | undefined {
  const key = toolName.startsWith(SESSION_TOOL) && `tool.session.${toolName.slice(SESSION_TOOL.length)}`;
  return key && Object.hasOwn(ENGLISH, key) ? key : undefined;
}

/** "DELETE /v1/orders/7" */
const apiCall = (toolName: string, input: Record<string, unknown>): string =>
  isApiSourceTool(toolName) ? [text(input, 'method'), text(input, 'path')].filter(Boolean).join(' ') : '';

const FIRST_VALUES = ['query', 'path', 'url', 'name', 'title', 'command', 'prompt'];

export function describeTool({
  toolName = '',
  toolInput = {},
  displayName,
  toolDisplayMeta,
  intent,
}: ActivityItem): ToolLabel {
  const key = toolName.toLowerCase();
  const known = Object.hasOwn(LABELS, key) ? LABELS[key] : undefined;
  if (known) {
    const label = known(toolInput);
    return label.kind === 'run' && text(toolInput, 'description')
      ? { ...label, title: text(toolInput, 'description') }
      : label;
  }
  return {
    kind: toolName.startsWith('mcp__') ? 'source' : 'other',
    labelKey: displayName ? undefined : sessionLabel(toolName),
    name: displayName ?? nameTool(toolName, toolDisplayMeta),
    ...firstLine(intent ?? (apiCall(toolName, toolInput) || text(toolInput, ...FIRST_VALUES))),
  };
}
