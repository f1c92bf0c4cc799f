/*
 * Lets an agent build, edit and read the blocks of an Air canvas. Each handler takes its service
 * from the session context and answers with an error if it is absent, which is how a session
 * without a canvas shows. Building and editing refuse an empty list, hand the work to the service
 * and turn a thrown error into an error response. Reading turns the view into plain text, with
 * describeBlock and shorten keeping each block to a few lines.
 */
import { z } from 'zod';
import type { CanvasView } from '../engine-services.ts';
import { errorResponse, errorText, successResponse, type ToolResult } from '../response.ts';
import type { SessionToolContext } from '../types.ts';

const texts = z.array(z.string());

/**
 * Spread into both the build and the edit schema, so a change here alters the arguments of both
 * tools.
 */
const blockSettings = {
  model: z.string().optional().describe('Model ID'),
  permission_mode: z.enum(['explore', 'ask', 'execute']).optional(),
  sources: texts.optional().describe('Slugs of the sources that the block may use'),
  enabled: z.boolean().optional().describe('False mutes the block'),
};

export const BuildAirProcessSchema = z.object({
  steps: z.array(
    z.object({
      id: z.string().optional().describe('Name of the step within this call; every step needs one'),
      prompt: z.string(),
      after: texts.optional().describe('The steps that it follows'),
      ...blockSettings,
    }),
  ),
});

/**
 * Maps the words offered to agents to those the engine stores. Every mode allowed by the schema
 * needs a key here.
 */
const STORED_MODES = { explore: 'safe', ask: 'ask', execute: 'allow-all' };

export async function handleBuildAirProcess(
  { buildAirProcess }: SessionToolContext,
  args: z.output<typeof BuildAirProcessSchema>,
): Promise<ToolResult> {
  if (!buildAirProcess) return errorResponse('build_process is only available to a block on an Air canvas.');
  if (args.steps.length === 0) return errorResponse('build_process needs at least one step.');
  // Takes permission_mode out and puts permissionMode in: a step with "execute" goes on with
  // "allow-all", and one without a mode with undefined. The assignment changes the fresh rest
  // object, not the caller's arguments.
  const steps = args.steps.map(({ permission_mode: mode, ...step }) =>
    Object.assign(step, { permissionMode: mode && STORED_MODES[mode] }),
  );
  try {
    const created = await buildAirProcess({ steps });
    const heading = `Built ${created.length} ${created.length === 1 ? 'block' : 'blocks'} on the canvas:`;
    const lines = created.map(({ id, prompt }) => `- ${id} — ${prompt}`);
    return successResponse([heading, ...lines, '', 'They are idle; nothing has been run.'].join('\n'));
  } catch (error) {
    return errorResponse(errorText(error));
  }
}

/**
 * The fields that belong to an operation are not tied to op here: the schema accepts any mix, even
 * an op alone.
 */
export const EditAirCanvasSchema = z.object({
  edits: z.array(
    z.object({
      op: z.enum(['add_step', 'update_block', 'connect', 'disconnect', 'rename_group', 'remove_block']),
      block: z.string().optional(),
      prompt: z.string().optional(),
      after: texts.optional(),
      ...blockSettings,
      from: z.string().optional(),
      to: z.string().optional(),
      group: z.string().optional(),
      name: z.string().optional(),
    }),
  ),
});

export async function handleEditAirCanvas(
  { editAirCanvas }: SessionToolContext,
  { edits }: z.output<typeof EditAirCanvasSchema>,
): Promise<ToolResult> {
  if (!editAirCanvas) return errorResponse('edit_canvas is only available on an Air canvas.');
  if (edits.length === 0) return errorResponse('edit_canvas needs at least one change.');
  try {
    // The service answers with one finished line per edit, so only the list marks are added here.
    const done = await editAirCanvas({ edits });
    return successResponse(done.map((line) => `- ${line}`).join('\n'));
  } catch (error) {
    return errorResponse(errorText(error));
  }
}

/**
 * Puts the text on one line and cuts it at a word if that costs little. With a limit of 200, the
 * last space before the limit is used only if it lies beyond position 120; otherwise the cut falls
 * at exactly 200. The ellipsis comes on top of the limit.
 */
function shorten(text: string, limit: number): string {
  const line = text.replace(/\s+/g, ' ').trim();
  if (line.length <= limit) return line;
  const space = line.lastIndexOf(' ', limit - 1);
  return `${line.slice(0, space > 0.6 * limit ? space : limit)}…`;
}

function describeBlock(block: CanvasView['blocks'][number], edges: CanvasView['edges']): string[] {
  const { id, status, enabled, model, sources = [], prompt, error, answer } = block;
  // Looks at the edges from the receiving end: those that lead to this block name the blocks
  // feeding it.
  const feeders = edges.filter(({ to }) => to === id).map(({ from }) => from);
  const head = [`- ${id} [${status}${enabled ? '' : ', muted'}]`];
  if (model) head.push(`model: ${model}`);
  if (sources.length > 0) head.push(`connectors: ${sources.join(', ')}`);
  if (feeders.length > 0) head.push(`fed by: ${feeders.join(', ')}`);
  const lines = [head.join(' · '), `  asked: ${shorten(prompt, 200)}`];
  // An error hides the answer, so a block gives two lines, or three with one of them.
  if (error) lines.push(`  failed: ${shorten(error, 200)}`);
  else if (answer) lines.push(`  answered: ${shorten(answer, 300)}`);
  return lines;
}

export const ReadAirCanvasSchema = z.object({});

export async function handleReadAirCanvas({ readAirCanvas }: SessionToolContext): Promise<ToolResult> {
  if (!readAirCanvas) return errorResponse('read_canvas is only available on an Air canvas.');
  const { blocks, edges, groups } = await readAirCanvas();
  // Returns before the groups are looked at, so groups without any blocks are not mentioned.
  if (blocks.length === 0) return successResponse('The canvas is empty.');
  const lines = blocks.flatMap((block) => describeBlock(block, edges));
  if (groups.length > 0) lines.push('', 'Groups:');
  for (const { id, name, blockIds } of groups) lines.push(`- ${id}${name ? ` (${name})` : ''}: ${blockIds.join(', ')}`);
  return successResponse(lines.join('\n'));
}
