import type { StatusConfig } from '@velto/shared/statuses/types';
import { statusConfigToSessionStatus } from '../../components/entities/statuses/session-status.tsx';
import { statusToColumn } from '../../components/kanban/model/placement.ts';
import type { KanbanProject, KanbanSubtask, KanbanTask, TaskLookups } from '../../components/kanban/types.ts';
import type { ModelProviderGroup } from '../../lib/providers/model-catalog.ts';
import { PLAYGROUND_WORKSPACE } from './workspace.ts';

export const OPUS = 'claude-opus-4-7';
export const SONNET = 'claude-sonnet-4-6';
export const HAIKU = 'claude-haiku-4-5-20251001';
const minutesAgo = (minutes: number) => Date.now() - minutes * 60_000;

const LABELS = {
  todo: 'Todo',
  'in-progress': 'In Progress',
  'needs-review': 'Needs Review',
  done: 'Done',
  cancelled: 'Cancelled',
};

export const mockStatuses = Object.entries(LABELS).map(([id, label], order) => {
  const category = statusToColumn(id) === 'done' ? 'closed' : 'open';
  const config: StatusConfig = { id, label, order, category, isFixed: false, isDefault: false };
  return statusConfigToSessionStatus(config, PLAYGROUND_WORKSPACE.id, false);
});

export const mockProjects: KanbanProject[] = [
  { id: 'p-eng', name: 'Engineering', color: '#6366f1' },
  { id: 'p-growth', name: 'Growth', color: '#10b981' },
  { id: 'p-research', name: 'Research', color: '#f59e0b' },
];

export const mockLookups: TaskLookups = {
  statuses: mockStatuses,
  statusesById: new Map(mockStatuses.map((status) => [status.id, status])),
  projectsById: new Map(mockProjects.map((project) => [project.id, project])),
};

export const sampleSubtask = (
  id: string,
  title: string,
  runState: KanbanSubtask['runState'],
  model: string,
): KanbanSubtask => ({ id, sessionId: id, title, runState, model });

export const sampleTask = (
  id: string,
  title: string,
  statusId: string,
  model: string,
  more?: Partial<KanbanTask>,
): KanbanTask => ({ id, title, statusId, model, column: statusToColumn(statusId), subtasks: [], ...more });

export const LIVE_TASK = sampleTask('t4', 'Migrate auth to new session model', 'in-progress', OPUS, {
  projectId: 'p-eng',
  isProcessing: true,
  lastMessageAt: minutesAgo(2),
  messageCount: 14,
  costUsd: 0.42,
  subtasks: [
    sampleSubtask('auth-1', 'List the callers', 'done', HAIKU),
    sampleSubtask('auth-2', 'Write the migration', 'running', SONNET),
    sampleSubtask('auth-3', 'Update the tests', 'pending', SONNET),
  ],
});

const finished = (id: string) => [
  sampleSubtask(`${id}-1`, 'Collect the material', 'done', HAIKU),
  sampleSubtask(`${id}-2`, 'Write it up', 'done', SONNET),
];

export const mockTasks: KanbanTask[] = [
  sampleTask('t1', 'Speed up the build', 'todo', OPUS, {
    projectId: 'p-eng',
    isFlagged: true,
    lastMessageAt: minutesAgo(1440),
    messageCount: 3,
  }),
  sampleTask('t2', 'Draft the newsletter', 'todo', SONNET, { projectId: 'p-growth' }),
  sampleTask('t3', 'Plan the offsite', 'todo', OPUS),
  LIVE_TASK,
  sampleTask('t5', 'Sum up the interviews', 'needs-review', SONNET, {
    projectId: 'p-research',
    subtasks: finished('t5'),
    isFlagged: true,
    lastMessageAt: minutesAgo(180),
    messageCount: 8,
    costUsd: 0.18,
  }),
  sampleTask('t6', 'Rewrite the pricing page', 'done', SONNET, {
    projectId: 'p-growth',
    subtasks: finished('t6'),
    lastMessageAt: minutesAgo(2880),
    messageCount: 22,
    costUsd: 0.91,
  }),
  sampleTask('t7', 'Order stickers', 'cancelled', HAIKU),
];

const group = (provider: string, label: string, names: Record<string, string>): ModelProviderGroup => ({
  provider,
  label,
  models: Object.entries(names).map(([id, name]) => ({ id, name })),
});

export const SUBTASK_MODEL_GROUPS = [
  group('anthropic', 'Anthropic', { [OPUS]: 'Opus 4.7', [SONNET]: 'Sonnet 4.6', [HAIKU]: 'Haiku 4.5' }),
  group('openai', 'OpenAI', { 'openai/gpt-5': 'GPT-5', 'openai/gpt-5-mini': 'GPT-5 mini' }),
  group('google', 'Google AI Studio', {
    'google/gemini-3-pro': 'Gemini 3 Pro',
    'google/gemini-3-flash': 'Gemini 3 Flash',
  }),
  group('xai', 'xAI (Grok)', { 'xai/grok-4': 'Grok 4' }),
  group('deepseek', 'DeepSeek', { 'deepseek/deepseek-v3.2': 'DeepSeek V3.2' }),
  group('mistral', 'Mistral', { 'mistral/mistral-large': 'Mistral Large' }),
  group('groq', 'Groq', { 'groq/llama-4-70b': 'Llama 4 70B' }),
];
