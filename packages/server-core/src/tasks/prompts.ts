/*
 * Composes the messages that the sessions of a task run receive. buildCore fills in a node's own
 * prompt, and nodeMessage puts skills, instructions for its kind and the notice of the last
 * failure in front; they are separate so that the driver can hash the core without what changes
 * between attempts. aggregationMessage does the same for combining results, and
 * verificationRequest asks for a verdict on the whole run.
 */
import { defuseSkillMentions } from '@velto/shared/mentions/index';
import { routeInstructions } from '@velto/shared/tasks/replies';
import { isJoinKind, nodeTitle } from '@velto/shared/tasks/spec';
import { behaviourFor, renderParts, VERDICT_FORMS } from '../runs/behaviour.ts';
import { fillPrompt, resolveInputs, skillsPreamble, type Summarize } from '../runs/prompt-parts.ts';
import type { RunGraph, RuntimeNode } from './run-graph.ts';

const NAMING_FORM = 'VERDICT: FAIL — nodes=<id>,<id> — <one-line reason>';

/**
 * The detail is quoted text, so skill mentions in it are defused and do not act as mentions in the
 * new prompt.
 */
export const rejectionNotice = (detail: string): string =>
  `The previous result was rejected on verification: ${defuseSkillMentions(detail)}. Revise your output to meet the acceptance criteria.`;

/** What a node is asked, without what depends on its attempt. */
export async function buildCore(graph: RunGraph, node: RuntimeNode, summarize?: Summarize): Promise<string> {
  const { spec, replica, item, carry } = node;
  // Without summarize the inputs stay as they are, which the driver's cache relies on to get the
  // same text for the same inputs.
  const inputs = await resolveInputs(spec.inputs, graph.interpolate, summarize);
  // The index is passed as text and counts from 1, so replica 0 gets "1". The position is spread
  // after the inputs and wins over an input called item or index.
  const position = replica && { item, index: `${replica.index + 1}` };
  // The first iteration of a loop has nothing carried over.
  const placeholders = { ...inputs, ...position, carry: carry ?? (spec.loop && '') };
  return fillPrompt(spec.prompt ?? '', placeholders, graph.interpolate);
}

const noticeOf = ({ lastFailure }: RuntimeNode) => (lastFailure ? `${lastFailure}\n\n` : '');

export function nodeMessage(graph: RunGraph, node: RuntimeNode, core: string): string {
  const { kind } = node.spec;
  const routing = kind === 'route' ? routeInstructions(graph.branchesOf(node)) : '';
  // The notice stands right before the core, so a retry reads what went wrong before the work
  // itself. Joining turns an undefined preamble into nothing.
  return [skillsPreamble(graph.spec.skills), behaviourFor(kind)?.preamble, routing, noticeOf(node), core].join('');
}

export function aggregationMessage(
  graph: RunGraph,
  node: RuntimeNode,
  preamble: string,
  parts: readonly string[],
): string {
  const { kind, prompt = '' } = node.spec;
  // A reply that will be read for a verdict has to be asked for one.
  const behaviour = behaviourFor(kind);
  // Only a join node's prompt belongs here. The prompt of a node that fanned out was meant for its
  // replicas and may use item, which has no value at this point.
  const own = isJoinKind(kind) && prompt ? `${fillPrompt(prompt, {}, graph.interpolate)}\n\n` : '';
  return [
    skillsPreamble(graph.spec.skills),
    preamble,
    behaviour?.read && behaviour.preamble,
    noticeOf(node),
    own,
    renderParts(parts),
  ].join('');
}

export function verificationRequest({ spec, nodeOutputs }: RunGraph): string {
  // A node that was skipped or failed has no output, and the placeholder text shows that to the
  // verifier. Fanned-out nodes appear once, with their combined output, since the list follows the
  // spec and not the replicas.
  const outputOf = (id: string) => defuseSkillMentions(nodeOutputs[id]?.text ?? '(no output)');
  return [
    `The task "${spec.title}" has finished running.`,
    '',
    spec.acceptance_criteria ? `Acceptance criteria:\n${spec.acceptance_criteria}` : `Goal: ${spec.goal}`,
    '',
    'Node outputs:',
    ...spec.nodes.map((node) => `### ${nodeTitle(node)} (${node.id})\n${outputOf(node.id)}`),
    '',
    'Verify the final result against the criteria above and summarise the outcome.',
    'End your reply with a verdict line, on its own line, in exactly one of these two forms:',
    VERDICT_FORMS,
    'If only some subtasks need redoing, name them, so that only those and their dependents run again:',
    NAMING_FORM,
  ].join('\n');
}

export const VERDICT_REASK = [
  'Your previous reply did not include a parseable verdict line.',
  'Reply with the verdict line only, on its own line, in exactly one of these forms:',
  VERDICT_FORMS,
  NAMING_FORM,
].join('\n');
