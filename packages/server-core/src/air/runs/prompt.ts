import { readClearing } from '@velto/core/wordless-command';
import { chatNodeOf, contextFor, findBlock, isLive, type AirBlock, type AirCanvas } from '@velto/shared/air/spec';
import { listCanvasAssets, readBlockOutput } from '@velto/shared/air/storage/index';
import { tellsOfClearing } from '@velto/shared/sessions/command-notices';
import { quoteAnswer } from '../../runs/prompt-parts.ts';
import { isCommand } from '../../sessions/records/message-records.ts';
import { tellUnanswered } from '../../sessions/turns/notes-for-agents.ts';

const paragraph = (heading: string, lines: string[]) => (lines.length > 0 ? `${heading}\n${lines.join('\n')}\n\n` : '');

/** The canvas's instructions, then those of the frames around the block, from the outside in. */
function scopeOf({ instructions, frames = [] }: AirCanvas, block: AirBlock): string {
  const around = frames.filter(({ blockIds }) => blockIds.includes(block.id));
  const ofFrames = around.toSorted((a, b) => b.blockIds.length - a.blockIds.length).map((frame) => frame.instructions);
  const texts = [instructions, ...ofFrames].map((text) => text?.trim()).filter(Boolean);
  return texts.length > 0 ? `${texts.join('\n\n')}\n\n---\n\n` : '';
}

/** A chat that goes on in a new session, as after an undo or in another mode, still knows what was said in it. */
function upstreamOf(canvas: AirCanvas, block: AirBlock, root: string): string {
  const thread = chatNodeOf(canvas, block.id)?.blockIds ?? [];
  const own = thread.indexOf(block.id);
  const isClear = (id: string) => {
    const output = readBlockOutput(root, canvas.id, id);
    return Boolean(output?.clearsMemory || (output && tellsOfClearing({ type: 'info', content: output.text })));
  };
  const asksAfresh = (id: string) => Boolean(readClearing(findBlock(canvas, id)?.prompt ?? '')?.question);
  const afterClear = thread.slice(0, own).findLastIndex(isClear) + 1;
  const forgotten = thread.slice(0, Math.max(afterClear, thread.slice(0, own + 1).findLastIndex(asksAfresh)));
  // The undo of a message in another window takes its connections along, also the one to the message after it.
  const inTurn = thread.slice(1).map((to, index) => ({ from: thread[index]!, to }));
  const answers = contextFor(block.id, { ...canvas, edges: [...canvas.edges, ...inTurn] }).flatMap((earlier) => {
    const { id, code } = earlier;
    if (forgotten.includes(id)) return [];
    const said = thread.includes(id) && textOf(earlier).trim();
    const output = code?.output?.trim();
    const answer = readBlockOutput(root, canvas.id, id)?.text.trim();
    const text = [
      said && `The user wrote:\n${said}`,
      said && answer ? `The answer was:\n${answer}` : answer,
      output && `Output of the code above:\n${output}`,
    ]
      .filter(Boolean)
      .join('\n\n');
    return text ? [quoteAnswer('block', `id="${id}"`, text)] : [];
  });
  return paragraph('Here is what the blocks you are connected to produced, in order. Use it:', answers);
}

/** A folder of any size costs one line. */
export function buildCanvasAssetsPreamble(root: string, canvasId: string): string {
  const files: string[] = [];
  const folders = new Map<string, number>();
  for (const { relativePath, absolutePath } of listCanvasAssets(root, canvasId)) {
    const slash = relativePath.indexOf('/');
    const folder = absolutePath.slice(0, slash - relativePath.length);
    if (slash < 0) files.push(`- ${absolutePath}`);
    else folders.set(folder, (folders.get(folder) ?? 0) + 1);
  }
  const folderLines = [...folders].map(
    ([path, count]) =>
      `- ${path}/ (folder, ${count} ${count === 1 ? 'file' : 'files'} — list and read files under it as needed)`,
  );
  return paragraph(
    'These files belong to this canvas and are available to every block on it. ' +
      'Read one before answering only when it is relevant to this block:',
    [...files, ...folderLines],
  );
}

function textOf({ files = [], prompt }: AirBlock): string {
  const lines = files.filter((path) => path.trim()).map((path) => `- ${path}`);
  return paragraph('These files were put on this block. Read them before answering:', lines) + prompt;
}

/** What stands right above in its chat, and was kept from being sent by a stop or a quit while it waited. */
function unsentBefore(canvas: AirCanvas, { id }: AirBlock): string[] {
  const thread = chatNodeOf(canvas, id)?.blockIds ?? [];
  const earlier = thread.slice(0, thread.indexOf(id)).flatMap((other) => findBlock(canvas, other) ?? []);
  const shown = earlier.filter(isLive);
  const lastSent = shown.findLastIndex(({ sessionId, status }) => sessionId !== undefined || status === 'done');
  const unsent = shown.slice(lastSent + 1);
  return unsent.map(textOf).filter((text) => text.trim());
}

/** For a session that already holds what was sent before. */
export function buildNextMessage(canvas: AirCanvas, block: AirBlock): string {
  const text = textOf(block);
  const unsent = isCommand(text) ? [] : unsentBefore(canvas, block);
  return unsent.length > 0 ? `${tellUnanswered(unsent)}\n\n${text}` : text;
}

export function buildPrompt(canvas: AirCanvas, block: AirBlock, root: string): string {
  const { command, question } = readClearing(block.prompt) ?? {};
  if (question) return `${command} ${buildPrompt(canvas, { ...block, prompt: question }, root)}`;
  const assets = buildCanvasAssetsPreamble(root, canvas.id);
  return scopeOf(canvas, block) + upstreamOf(canvas, block, root) + assets + textOf(block);
}
