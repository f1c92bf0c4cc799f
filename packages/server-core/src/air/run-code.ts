/*
 * Runs the script of a code block in the sandbox, with a folder of its own under the canvas as
 * both session and data path, and splits the sandbox's text report into output and error.
 */
import { mkdir } from 'node:fs/promises';
import { handleScriptSandbox, type SandboxArguments } from '@velto/session-tools-core/handlers/script-sandbox';
import type { AirCodeResult } from '@velto/shared/air/spec';
import { getCanvasPath, requireStorableId } from '@velto/shared/air/storage/index';
import type { Place } from './host.ts';

const LANGUAGES: readonly string[] = ['node', 'python3', 'bun'];

function sectionsOf(report: string): { stdout: string; stderr: string } {
  // The last stderr heading counts, so a script that prints such a heading to stdout keeps it
  // there when a real one follows. "Done\n\nstdout:\n5\n\nstderr:\nslow" gives "5" and "slow".
  const start = report.lastIndexOf('\n\nstderr:\n');
  const stderr = start < 0 ? '' : report.slice(start + '\n\nstderr:\n'.length);
  const stdout = /\n\nstdout:\n([\s\S]*)/.exec(start < 0 ? report : report.slice(0, start))?.[1] ?? '';
  return { stdout: stdout.trimEnd(), stderr: stderr.trimEnd() };
}

export async function runCode(place: Place, blockId: string, language: string, script: string): Promise<AirCodeResult> {
  const folder = getCanvasPath(place.workspace.rootPath, place.canvasId, 'code', requireStorableId(blockId));
  if (!LANGUAGES.includes(language)) return { output: '', error: `Air: ${language} cannot be run here.`, ms: 0 };
  await mkdir(folder, { recursive: true });
  const startedAt = Date.now();
  const context = { sessionId: `air-${blockId}`, sessionPath: folder, dataPath: folder };
  const { content, isError } = await handleScriptSandbox(context, { language, script } as SandboxArguments);
  const ms = Date.now() - startedAt;
  const report = content[0]?.type === 'text' ? content[0].text : '';
  const { stdout, stderr } = sectionsOf(report);
  // A failed run drops its stdout, and falls back to the whole report when that has no stderr
  // section.
  return isError ? { output: '', error: stderr || report || 'The script did not run.', ms } : { output: stdout, ms };
}
