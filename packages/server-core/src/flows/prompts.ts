/*
 * Builds the texts that the agents of a flow run are given: the preamble and the instruction of a
 * step, and the prompts that ask for the result and for a judgement of the criteria. They are put
 * together from the run's state, above all from the outputs stored so far, so their content
 * depends on when they are built. Optional parts that are empty drop out.
 */
import { extractFlowRefs } from '@velto/shared/flows/refs';
import { outputContractPreamble } from '@velto/shared/flows/replies';
import type { FlowStep } from '@velto/shared/flows/spec';
import { upstreamOf } from '@velto/shared/tasks/graph';
import { behaviourFor } from '../runs/behaviour.ts';
import { fillPrompt, quoteAnswer, resolveInputs, skillsPreamble, type Summarize } from '../runs/prompt-parts.ts';
import type { FlowRunState, StepState } from './run-state.ts';

/**
 * Empty and undefined parts vanish together with their separator, so callers can pass the outcome
 * of a `&&` as it is.
 */
const joinFilled = (parts: (string | undefined)[], separator: string) => parts.filter(Boolean).join(separator);

/**
 * Follows the order of the spec, not that in which steps ended. Steps without text are left out,
 * so the transcript can be empty.
 */
function stepTranscript(run: FlowRunState, steps = run.spec.steps): string {
  const elements = steps.map(({ id }) => {
    const text = run.stepOutputs[id]?.text.trim();
    return text && quoteAnswer('step', `id="${id}"`, text);
  });
  return joinFilled(elements, '\n');
}

function upstreamContext(run: FlowRunState, step: FlowStep): string {
  // An author who placed references has said where earlier output goes.
  if (extractFlowRefs(step.prompt).some(({ kind }) => kind === 'node')) return '';
  const { steps } = run.spec;
  const ancestors = upstreamOf(step.id, run.edges);
  // A step with ancestors sees only those. One without sees all that stands before it: of a, b, c,
  // the step c gets a and b, and a gets nothing.
  const inScope =
    ancestors.size > 0 ? steps.filter(({ id }) => ancestors.has(id)) : steps.slice(0, steps.indexOf(step));
  const transcript = stepTranscript(run, inScope);
  // An empty transcript stays an empty string, so the sentence does not announce output that is
  // not there.
  return transcript && `This is everything the earlier steps produced, in order. Use it:\n${transcript}\n`;
}

const attachmentsPreamble = ({ attachments = [] }: FlowStep) =>
  attachments.length > 0
    ? `Read these files before you begin:\n${attachments.map((path) => `- ${path}\n`).join('')}`
    : '';

/** What stands before a step's own instruction. */
export function buildPreamble(run: FlowRunState, { spec: step, lastFailure }: StepState): string {
  // The agent reads the sections in this order, from the notice of the last failure to the form
  // its answer must take.
  const sections = [
    lastFailure,
    run.input && `For this run:\n${run.input}\n`,
    skillsPreamble(step.skills ?? run.spec.skills),
    attachmentsPreamble(step),
    upstreamContext(run, step),
    behaviourFor(step.kind)?.preamble,
    outputContractPreamble(step.outputs ?? []),
  ];
  return sections.map((section) => (section ? `${section}\n` : '')).join('');
}

/**
 * The inputs are resolved first, because the prompt is filled with them; that may call for a
 * summary, which is why this is asynchronous.
 */
export async function buildInstruction(run: FlowRunState, step: FlowStep, summarize: Summarize): Promise<string> {
  return fillPrompt(step.prompt, await resolveInputs(step.inputs, run.interpolate, summarize), run.interpolate);
}

const goalOf = ({ spec }: FlowRunState) => spec.goal && `The flow's goal: ${spec.goal}`;
/**
 * Takes every step of the spec, without the narrowing to ancestors that a step's own context has.
 */
const productsOf = (run: FlowRunState) => `What the steps produced:\n${stepTranscript(run)}`;

export function resultPrompt(run: FlowRunState, instruction: string): string {
  const last = 'Answer with the result itself, without a preamble and without comments on the steps.';
  return joinFilled([instruction, goalOf(run), productsOf(run), last], '\n\n');
}

export function acceptancePrompt(run: FlowRunState, criteria: readonly string[]): string {
  const example = { criterion: '<the criterion, word for word>', met: true, score: 85, note: '<one short sentence>' };
  const parts = [
    'A flow has finished. Judge it against each criterion that its author wrote.',
    goalOf(run),
    `Criteria:\n${criteria.map((criterion, index) => `${index + 1}. ${criterion}`).join('\n')}`,
    productsOf(run),
    'Answer with JSON only, with no prose around it:',
    JSON.stringify({ results: [example] }),
    'Give one entry per criterion, in order.',
    '"score" runs from 1 to 100 for how well the criterion was met: a partial answer scores in between.',
  ];
  return joinFilled(parts, '\n\n');
}
