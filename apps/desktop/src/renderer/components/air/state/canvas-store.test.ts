/*
 * Drives a real CanvasStore, through the operations built on it, against a small engine kept in
 * memory. What the window sends lands in `stored`, `editElsewhere` plays another window by
 * changing `stored` and pushing the result, and each test compares what is shown with what is
 * stored. Fake timers stand in for the save delay and the retries, so a test decides when an edit
 * goes out. Each test starts from the sample canvas and a new api, and overrides single calls of
 * it to delay or fail an answer.
 */
import {
  applyCanvasChanges,
  findBlock,
  type AirBlock,
  type AirCanvas,
  type CanvasChanges,
} from '@velto/shared/air/spec';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { toast } from '../../ui/toaster.tsx';
import { createAirOperations } from '../use-air-canvas.ts';
import { block, sampleCanvas } from './canvas-fixture.ts';
import { CanvasStore } from './canvas-store.ts';

let stored: AirCanvas;
let push: (workspaceId: string, update: { canvasId: string; canvas: AirCanvas }) => void;

/**
 * Every write raises `updatedAt`, since the store ignores a push that is older than what it knows.
 * The clone keeps the window from sharing objects with the engine, so an edit can't reach `stored`
 * without being sent.
 */
function store(canvas: AirCanvas): AirCanvas {
  stored = { ...canvas, updatedAt: stored.updatedAt + 1 };
  return structuredClone(stored);
}

const save = async (_workspace: string, _canvas: string, changes: CanvasChanges) =>
  store(applyCanvasChanges(stored, changes));
const editElsewhere = (more: Partial<AirCanvas>) =>
  push('w', { canvasId: 'canvas', canvas: store({ ...stored, ...more }) });
/**
 * The calls wrapped in `vi.fn` are those that tests count or override for one answer. A stop
 * rejects here by default.
 */
const makeApi = () => ({
  getWindowWorkspaceIds: () => ['w'],
  getTransportConnectionState: async () => ({ status: 'connected' }),
  getAirCanvas: vi.fn(async () => structuredClone(stored)),
  copyAirBlockOutput: async () => true,
  readAirBlockOutput: async (_workspace: string, _canvas: string, id: string) => ({ blockId: id, text: 'A copy' }),
  readAirBlockOutputs: async () => [{ blockId: 'a', text: 'An answer' }],
  changeAirCanvas: vi.fn(save),
  runAirBlock: vi.fn(async (_workspace: string, _canvas: string, id: string) => ({
    ...findBlock(stored, id),
    status: 'running',
  })),
  cancelAirBlock: () => Promise.reject(new Error('Cut')),
  onAirCanvasUpdated(listener: typeof push) {
    push = listener;
    return () => undefined;
  },
  onAirBlockUpdated: () => () => undefined,
  onReconnected: () => () => undefined,
});
let api: ReturnType<typeof makeApi>;

/**
 * Opens the store and lets its first read settle.
 */
async function open() {
  const canvas = new CanvasStore('w', 'canvas');
  const close = canvas.open();
  // Zero milliseconds settle the promises of the load, but leave a save that waits 400 ms unsent.
  await vi.advanceTimersByTimeAsync(0);
  return { ...createAirOperations(canvas, () => ({})), close, shown: () => canvas.getState().canvas };
}

beforeEach(() => {
  stored = sampleCanvas();
  api = makeApi();
  vi.stubGlobal('desktopAPI', api);
  vi.spyOn(toast, 'error').mockReturnValue('');
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

test("a push keeps unsent edits and unchanged records, and undo takes back only one's own gesture", async () => {
  const air = await open();
  const [untouched] = air.shown().blocks;
  // Both edits carry the gesture "typing" with a push in between, and must still be one step: undo
  // goes from "Hi" to the first prompt "c", not to "H".
  air.updateBlock('c', { prompt: 'H' }, 'typing');
  editElsewhere({ blocks: [...stored.blocks, block('d'), block('e')], instructions: 'Be brief' });
  air.updateBlock('c', { prompt: 'Hi' }, 'typing');
  expect(air.shown()).toMatchObject({ instructions: 'Be brief', blocks: [{}, {}, { prompt: 'Hi' }, {}, {}] });
  // Checks identity, not equality: the pushed canvas is a clone, so an unchanged block has to keep
  // the object it had.
  expect(air.shown().blocks[0]).toBe(untouched);
  // Two or more new blocks in one push count as an arrival, numbered in their order. A single one
  // would leave this empty.
  expect(air.getState().arriving).toEqual({ d: 0, e: 1 });
  await air.flush();
  air.undo();
  await vi.runAllTimersAsync();
  expect(stored).toMatchObject({ instructions: 'Be brief', blocks: [{}, {}, { prompt: 'c' }, {}, {}] });
  expect(air.getState().canUndo).toBe(false);
});

test('a save whose answer was lost is told of once, and an undo made meanwhile still arrives', async () => {
  const air = await open();
  // The engine takes the first save but its answer is lost, and the second try fails as well. The
  // same batch is sent until it is confirmed, and only then the undo, so the delete can't land
  // after it. Only the first failure in a row is shown.
  api.changeAirCanvas.mockImplementationOnce(async (...call) => {
    await save(...call);
    throw new Error('Cut');
  });
  api.changeAirCanvas.mockRejectedValueOnce(new Error('Still cut'));
  air.deleteBlock('c');
  await expect(air.flush()).rejects.toThrow('Cut');
  air.undo();
  await vi.runAllTimersAsync();
  expect(findBlock(stored, 'c')?.deletedAt).toBeUndefined();
  expect(toast.error).toHaveBeenCalledOnce();
});

test('what others do while the canvas is read is shown, and all answers are read once', async () => {
  // Holding back the answers keeps the load open after the canvas itself was read. The push then
  // is newer than that read, and has to be replayed once the load ends.
  const answers = Promise.withResolvers<[]>();
  const readAirBlockOutputs = vi.fn(() => answers.promise);
  Object.assign(api, { readAirBlockOutputs });
  const air = await open();
  editElsewhere({ instructions: 'Be brief' });
  answers.resolve([]);
  await vi.runAllTimersAsync();
  expect(air.shown().instructions).toBe('Be brief');
  expect(readAirBlockOutputs).toHaveBeenCalledOnce();
});

test('leaving sends the last edit without waiting', async () => {
  const air = await open();
  air.renameFrame('frame', 'Last');
  // Nothing is awaited before the check, so the save has to be sent within the call to `close`.
  air.close();
  expect(stored.frames?.[0]?.name).toBe('Last');
});

test('a run shows at once and starts from the saved prompt, without the answer before', async () => {
  const air = await open();
  // Not awaited yet, because the status has to show before the engine answers.
  const run = air.runBlock('a', 'Again');
  expect(air.shown().blocks[0]?.status).toBe('running');
  await run;
  // The fake engine answers with the block as stored at that moment, so "Again" proves that the
  // save came before the run.
  expect(await api.runAirBlock.mock.results[0]?.value).toMatchObject({ prompt: 'Again' });
  expect([air.getState().outputs.a, air.getState().canUndo]).toEqual([undefined, false]);
});

test('what was binned before it could be sent keeps its words, and does not run', async () => {
  const air = await open();
  // Still unsent when the run is asked for. The prompt is written before the check for a binned
  // block, which is why the words stay.
  air.updateBlock('a', { deletedAt: 5 });
  await air.runBlock('a', 'Again');
  expect(api.runAirBlock).not.toHaveBeenCalled();
  expect(findBlock(air.shown(), 'a')?.prompt).toBe('Again');
});

test('a stop that does not arrive is told of', async () => {
  const air = await open();
  await air.runBlock('a', 'Again');
  await air.cancelBlock('a');
  expect(toast.error).toHaveBeenCalledOnce();
});

test('a message that was undone before its run was confirmed does not seem to run for ever when redone', async () => {
  const air = await open();
  const answer = Promise.withResolvers<AirBlock>();
  api.runAirBlock.mockReturnValueOnce(answer.promise as never);
  const id = air.appendToGroup('chat', 'Next')!;
  const run = air.runBlock(id);
  await air.flush();
  // Takes the block away while the answer is still held. When the answer comes, the expected
  // "running" must be dropped although the block is gone, or redo would show it again.
  air.undo();
  answer.resolve(block(id, { status: 'running' }));
  await run;
  air.redo();
  expect(findBlock(air.shown(), id)?.status).toBe('idle');
});

test('what a script has printed is not put below a newer answer', async () => {
  const air = await open();
  const result = Promise.withResolvers<object>();
  Object.assign(api, { runAirCode: () => result.promise });
  const run = air.runCode('a', 'print(1)');
  // Moves `ranAt` of the block from 5 to 6 while the script runs. The output belongs to the answer
  // of 5, so it is dropped.
  editElsewhere({ blocks: stored.blocks.map((known) => (known.id === 'a' ? { ...known, ranAt: 6 } : known)) });
  result.resolve({ output: '1', ms: 1 });
  await run;
  expect(air.shown().blocks[0]?.code).toBeUndefined();
});

test('the answers of many copies redraw the plane once, and not for each', async () => {
  const ids = Array.from({ length: 50 }, (_, index) => `done-${index}`);
  stored.blocks.push(...ids.map((id) => block(id, { status: 'done', ranAt: 5 })));
  const air = await open();
  const seen = new Set<unknown>();
  // Each change of the outputs makes a new object, while other updates keep the old one, so the
  // size of the set counts the redraws that answers cause.
  air.subscribe(() => seen.add(air.getState().outputs));
  const copies = air.duplicateBlocks(ids);
  await vi.runAllTimersAsync();
  expect(copies.map((id) => air.getState().outputs[id])).toEqual(ids.map(() => 'A copy'));
  expect(seen.size).toBeLessThan(5);
});

test('the answer of a copy is there before other windows are told of the copy', async () => {
  const air = await open();
  const blocksThen: number[] = [];
  // Notes how many blocks the engine has when the answer is copied: 3 means the copy has not been
  // saved yet, and 4 at the end that it was.
  Object.assign(api, { copyAirBlockOutput: async () => blocksThen.push(stored.blocks.length) > 0 });
  air.duplicateBlock('a');
  await vi.runAllTimersAsync();
  expect([...blocksThen, stored.blocks.length]).toEqual([3, 4]);
});

// Only a status other than "running" is told, as the plan was then not started by this call.
test.each(['running', 'awaiting-answer'])(
  'a plan is accepted by its id, and the user hears what became of it: %s',
  async (status) => {
    const air = await open();
    const told = vi.spyOn(toast, 'info').mockReturnValue('');
    api.runAirBlock.mockResolvedValueOnce({ id: 'a', status } as never);
    await air.acceptPlan('a', 'plan-1');
    expect(api.runAirBlock).toHaveBeenCalledExactlyOnceWith('w', 'canvas', 'a', 'plan-1');
    expect(told).toHaveBeenCalledTimes(status === 'running' ? 0 : 1);
  },
);

test('a canvas that could not be read takes no edits until it has been', async () => {
  // Fails the first read only, so the reload at the end succeeds. Until then the store refuses
  // edits, and nothing of the empty canvas can be sent over the stored one.
  api.getAirCanvas.mockRejectedValueOnce(new Error('Damaged'));
  const air = await open();
  air.addBlock({ x: 0, y: 0 });
  await vi.runAllTimersAsync();
  expect(air.getState()).toMatchObject({ loadError: 'Damaged', canvas: { blocks: [] } });
  expect(api.changeAirCanvas).not.toHaveBeenCalled();
  await air.reload();
  expect(air.getState()).toMatchObject({ loadError: undefined, canvas: stored });
});
