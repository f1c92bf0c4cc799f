/*
 * Adds follow-up blocks to a canvas, starting from one block that is there already. A fan-out has
 * the block's request split in a short-lived session and turns the parts into steps with a joining
 * step; a critique makes a single step that reviews the block's stored answer. Both pass their
 * steps to buildAndRun, which puts them on the canvas and starts them in the background. Callers
 * therefore get the ids of the new blocks while those are still to be answered.
 */
import { fanOutSteps, parseFanOutSubtasks, type AirBlock, type ProcessStep } from '@velto/shared/air/spec';
import { readBlockOutput } from '@velto/shared/air/storage/index';
import { getSummarizationModel } from '@velto/shared/config/llm/llm-connections';
import { EngineError, say } from '@velto/shared/i18n/say';
import { askSession } from '../../runs/ask-session.ts';
import { sessionLogger } from '../../sessions/runtime-hooks.ts';
import { buildProcessOnCanvas } from '../canvas-tools.ts';
import type { AirGround, Canvases } from '../canvases.ts';
import type { Place } from '../host.ts';
import { connectionFor, createBlockSession } from '../block-session.ts';
import type { BlockRuns } from './block-runs.ts';
import { runGroup } from './group-runs.ts';

type Air = AirGround & { canvases: Canvases; runs: BlockRuns };

/**
 * Serves the timeout as well as a split into fewer than two parts, so both read the same to the
 * user.
 */
const NOT_SPLIT = say('engine.air.notSplit');
/** The window gives up after two minutes, and no blocks may appear after it has reported a failure. */
const SPLIT_TIMEOUT = { ms: 100_000, message: NOT_SPLIT.words };

const SPLIT_PROMPT = `Split the request below into 2 to 4 INDEPENDENT sub-tasks that can be answered in parallel
— no sub-task may depend on another's answer.
Return ONLY a JSON array of strings, each a complete, self-contained sub-task prompt.
No prose, no code fence. If it cannot be meaningfully split, return a single-element array.

Request:
`;

/**
 * "The answer above" holds because the new block is connected to the reviewed one, whose output
 * buildPrompt quotes ahead of this text.
 */
const CRITIC_PROMPT = `You are a rigorous, independent reviewer. The answer above was produced for the request below.
Check it hard: verify the factual claims and the reasoning; flag anything unsupported, wrong, or missing.
If the answer is sound, say so in one line. Otherwise list the specific problems, then give a corrected, improved answer.
Be concrete and brief — no praise, and do not restate the answer.

The request:
`;

const warn = (error: unknown) => sessionLogger().warn('[Air]', error);

async function decomposeIntoSubtasks({ host }: Air, place: Place, block: AirBlock, request: string) {
  // createBlockSession spreads these last, so they win over the block's own mode and connectors.
  const overrides = { permissionMode: 'safe' as const, enabledSourceSlugs: [] };
  const { id } = await createBlockSession(host, place, block, 'fan-out', overrides);
  try {
    const answer = await askSession(host, id, SPLIT_PROMPT + request, { isAttended: false, timeout: SPLIT_TIMEOUT });
    // An empty answer counts as a failure only if the session recorded an error; otherwise it goes
    // to the parser like any other.
    const failure = !answer && host.getSessionLastError(id);
    if (failure) throw new Error(failure);
    return parseFanOutSubtasks(answer);
  } finally {
    // Not awaited, so a slow or failed deletion neither delays the split nor replaces its result
    // or error.
    host.deleteSession(id).catch(warn);
  }
}

async function buildAndRun(air: Air, place: Place, originBlockId: string, steps: ProcessStep[]): Promise<string[]> {
  const created = await buildProcessOnCanvas(air.canvases, place, steps, originBlockId);
  const ids = created.map(({ id }) => id);
  // Runs on after the ids are returned. A rejection would reach no caller, so it is logged here.
  runGroup(air, place, ids).catch(warn);
  return ids;
}

/** Splits a block's request into parts that a fast model answers side by side, and joins their answers. */
export async function fanOutBlock(air: Air, place: Place, blockId: string): Promise<{ ids: string[] }> {
  const { block } = air.canvases.requireBlock(place, blockId);
  const request = block.prompt.trim();
  if (!request) throw new Error('Air: this node has no request to fan out.');
  const subtasks = await decomposeIntoSubtasks(air, place, block, request);
  // Checked before anything is written, so a request that can't be split leaves the canvas as it
  // was.
  if (subtasks.length < 2) throw new EngineError(NOT_SPLIT);
  // The joining step keeps the block's own model; the parts get the connection's summarization
  // model.
  const { model: synthesisModel } = block;
  const connection = connectionFor(place, block);
  const subtaskModel = connection ? getSummarizationModel(connection) : undefined;
  // Named with the model, which another connection may not serve.
  const llmConnection = connection?.slug;
  let count = 0;
  const steps = fanOutSteps(request, subtasks, () => `s${++count}`, { subtaskModel, synthesisModel, llmConnection });
  return { ids: await buildAndRun(air, place, blockId, steps) };
}

export async function critiqueBlock(air: Air, place: Place, blockId: string): Promise<{ id: string }> {
  const { prompt: request, model, llmConnection } = air.canvases.requireBlock(place, blockId).block;
  // An answer of nothing but whitespace counts as none.
  const answer = readBlockOutput(place.workspace.rootPath, place.canvasId, blockId)?.text.trim();
  if (!answer) throw new Error('Air: there is no answer to review yet.');
  const prompt = CRITIC_PROMPT + (request.trim() || '(no request recorded)');
  const [id = ''] = await buildAndRun(air, place, blockId, [{ id: 'critic', prompt, model, llmConnection }]);
  return { id };
}
