/**
 * Turns a plan into Markdown and reads such text back. The formatter joins head, summary, steps
 * and history; the parser looks for the same headings and marks, so the wording on both sides has
 * to change together. Tools, refinement rounds and times are not read back: steps are numbered
 * anew, and both times become the moment of reading.
 */
const PLAN_STATES = ['creating', 'refining', 'ready', 'executing', 'completed', 'cancelled'] as const;
type PlanState = (typeof PLAN_STATES)[number];

export interface PlanStep {
  id: string;
  description: string;
  status: 'pending' | 'in_progress' | 'completed';
  /** The tools that the step will use. */
  details?: string;
}

interface PlanRefinement {
  round: number;
  feedback: string;
  questions?: string[];
}

/** What an agent proposes before it acts. */
export interface Plan {
  id: string;
  title: string;
  state: PlanState;
  context?: string;
  steps: PlanStep[];
  refinementRound: number;
  refinementHistory?: PlanRefinement[];
  createdAt: number;
  updatedAt: number;
}

const IN_PROGRESS = ' *(in progress)*';

export function formatPlanAsMarkdown(plan: Plan): string {
  return [...headLines(plan), ...summaryLines(plan), ...stepLines(plan), ...historyLines(plan)].join('\n');
}

/** Reads back title, state, summary and steps; what else the file says is for people. */
export function parsePlanFromMarkdown(text: string, id: string): Plan | null {
  if (typeof text !== 'string') return null;
  const lines = text.split(/\r?\n/);
  // The first matching line counts, and undefined means none. "# " can't match a "## " heading,
  // whose second character differs.
  const after = (prefix: string) => {
    const line = lines.find((candidate) => candidate.startsWith(prefix));
    return line?.slice(prefix.length).trim();
  };
  // Despite the cast this may be undefined or an unknown word; both end as "ready" below.
  const state = after('**Status:**') as PlanState;
  const summary = lines.indexOf('## Summary');
  const steps = lines.indexOf('## Steps');
  const now = Date.now();
  return {
    id,
    title: after('# ') ?? 'Untitled Plan',
    state: PLAN_STATES.includes(state) ? state : 'ready',
    context:
      summary >= 0 && steps >= 0
        ? lines
            .slice(summary + 2, steps)
            .join('\n')
            .trim()
        : '',
    steps: steps >= 0 ? parseSteps(lines.slice(steps + 2)) : [],
    refinementRound: 0,
    createdAt: now,
    updatedAt: now,
  };
}

function headLines({ title, state, createdAt, updatedAt }: Plan): string[] {
  const updated = updatedAt === createdAt ? [] : [`**Updated:** ${new Date(updatedAt).toISOString()}`];
  const created = `**Created:** ${new Date(createdAt).toISOString()}`;
  return [`# ${title}`, '', `**Status:** ${state}`, created, ...updated, ''];
}

function summaryLines({ context }: Plan): string[] {
  return context ? ['## Summary', '', context, ''] : [];
}

function stepLines({ steps }: Plan): string[] {
  const lines = steps.flatMap(({ description, status, details }) => {
    // A box knows two states, so a step in progress gets an empty one and a mark after its text.
    const box = status === 'completed' ? '[x]' : '[ ]';
    const line = `- ${box} ${description}${status === 'in_progress' ? IN_PROGRESS : ''}`;
    return details ? [line, `  - Tools: ${details}`] : [line];
  });
  return ['## Steps', '', ...lines, ''];
}

function historyLines({ refinementHistory }: Plan): string[] {
  if (!refinementHistory?.length) return [];
  const rounds = refinementHistory.flatMap(({ round, feedback, questions }) => [
    `### Round ${round}`,
    `**Feedback:** ${feedback}`,
    ...(questions?.length ? [`**Questions:** ${questions.join(', ')}`] : []),
    '',
  ]);
  return ['## Refinement History', '', ...rounds];
}

function parseSteps(lines: string[]): PlanStep[] {
  // Steps end at the first blank line or heading; with neither, all lines belong to them. Indented
  // tool lines are dropped before numbering, so ids run without gaps.
  const end = lines.findIndex((line) => line === '' || line.startsWith('##'));
  return lines
    .slice(0, end < 0 ? undefined : end)
    .filter((line) => line.startsWith('- ['))
    .map((line, index) => ({
      id: `step-${index + 1}`,
      description: line
        .replace(/^- \[[ x]\] /, '')
        .replace(IN_PROGRESS, '')
        .trim(),
      status: readStatus(line),
    }));
}

function readStatus(line: string): PlanStep['status'] {
  // The ticked box is looked at first and wins over a leftover mark.
  if (line.startsWith('- [x]')) return 'completed';
  return line.includes(IN_PROGRESS.trim()) ? 'in_progress' : 'pending';
}
