/*
 * Holds the fixed instructions that go before a step's prompt or before gathered results, and
 * decides whether a judging reply fails its step. Both lookups give undefined for a kind or mode
 * without an entry, so callers need a path without a preamble. Only the entries made by judged
 * have a read; with the others no reply counts as a failure here.
 */
import { parseVerdict } from '@velto/shared/tasks/replies';
import type { AggregateMode, NodeKind } from '@velto/shared/tasks/spec';
import { type EngineText, say } from '@velto/shared/i18n/say';
import { quoteAnswer } from './prompt-parts.ts';

export interface KindBehaviour {
  preamble: string;
  /** Why the reply fails its step; undefined when it doesn't. */
  read?(reply: string): EngineText | undefined;
}

/**
 * Agents are shown these forms and parseVerdict reads what they answer, so new wording here has to
 * be wording which that parser takes.
 */
export const VERDICT_FORMS = 'VERDICT: PASS\nVERDICT: FAIL — <one-line reason>';

function readVerdict(reply: string): EngineText | undefined {
  const { result, reason } = parseVerdict(reply);
  // A missing verdict fails the step as well; otherwise an agent that forgets its last line would
  // pass.
  if (result === 'unparsed') return say('engine.runs.noVerdict');
  if (result !== 'fail') return undefined;
  return reason ? say('engine.runs.judgedBadFor', { reason }) : say('engine.runs.judgedBad');
}

const judged = (task: string): KindBehaviour => ({
  preamble: `${task} End your reply with one of these lines:\n${VERDICT_FORMS}\n\n`,
  read: readVerdict,
});

const BEHAVIOURS: Partial<Record<NodeKind, KindBehaviour>> = {
  verify: judged('Verify the work described below. Check it for yourself; take no claim on trust.'),
  judge: judged('Judge the work described below against what was asked for, and give your reasons.'),
  synthesize: { preamble: 'Combine the material below into one coherent result. Say where it contradicts itself.\n\n' },
  filter: {
    preamble: 'Keep only the items that meet the condition below. Reply with them alone, unchanged, one per line.\n\n',
  },
};

export const behaviourFor = (kind: NodeKind | undefined): KindBehaviour | undefined => kind && BEHAVIOURS[kind];

const AGGREGATIONS: Partial<Record<AggregateMode, string>> = {
  vote: 'Each result below is one vote. Count them, and reply with the answer that has the most and with the count.\n\n',
  majority: 'Reply with what more than half of the results below agree on. If there is no such majority, say so.\n\n',
  filter: 'Drop the results below that are empty, off the subject or repeated. Reply with the others, unchanged.\n\n',
  synthesize: 'Combine the results below into one coherent result. Say where they contradict each other.\n\n',
};

/** Undefined where the parts are only joined, which needs no session. */
export const aggregatePreamble = (mode: AggregateMode | undefined): string | undefined => mode && AGGREGATIONS[mode];

/**
 * Numbers start at 1: ['a', 'b'] becomes two result elements, numbered 1 and 2. quoteAnswer breaks
 * up closing result tags within a part, so no answer can pose as the next one. An empty list gives
 * an empty text.
 */
export const renderParts = (parts: readonly string[]): string =>
  parts.map((part, index) => quoteAnswer('result', `number="${index + 1}"`, part)).join('\n');
