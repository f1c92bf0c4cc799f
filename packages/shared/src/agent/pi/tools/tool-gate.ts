/*
 * Decides whether a tool call may run, with which input, or why not. The call's name and path are
 * put into the terms of the shared checks, those checks run, a source is activated or the user
 * asked where they demand it, and a permitted input is put back into the server's terms. What the
 * model knows of its files is shared between calls: reads and changes are noted here, and a later
 * write of a whole file depends on them. An error on the way ends as a refusal, not as a
 * permission.
 */
import { isUtf8 } from 'node:buffer';
import { readFileSync } from 'node:fs';
import { attempt } from '@velto/core/attempt';
import type { Setback } from '@velto/core/refusal';
import { sourceNeedsAuthentication } from '../../../sources/types.ts';
import { stampOfFile } from '../../../utils/disk/files.ts';
import { getAuthToolName } from '../../managers/source-auth.ts';
import { findReadableCopy } from '../../tool-gate/readable-copy.ts';
import { runPreToolUseChecks, type PreToolUseCheckResult } from '../../pre-tool-use.ts';
import { contextOf, reportBlock, type ToolHookHost } from '../../tool-gate/check-context.ts';
import type { PreToolUseRequest, ToolDecision, ToolInput } from '../protocol.ts';
import type { KnownFiles } from './known-files.ts';
import { normalizeToolInput, PI_TOOL_NAME_MAP, resolveToolName, resolveToolPath, toServerInput } from './tool-names.ts';

export interface GateHost extends ToolHookHost {
  /** Ends with the turn. */
  signal: AbortSignal;
  knownFiles: KnownFiles;
  /**
   * Called after a successful activation and before the checks run for the second time.
   */
  onSourceActivated(sourceSlug: string): void;
}

type Request = Pick<PreToolUseRequest, 'toolName' | 'toolCallId' | 'input'>;
type ResultOf<Type> = Extract<PreToolUseCheckResult, { type: Type }>;

/**
 * The model gets this text as the reason, so it also says what to do next.
 */
const UNREAD =
  'The file was not written: you have not read it yet, or it has changed since. Read it, then write it with what has to stay.';

const NOT_UTF8 =
  'The file was not changed: it is not in UTF-8, and this tool would damage it. Use a command that keeps its encoding.';

/**
 * The setback tells who said no: "blocked" is the permission mode, "denied" the user, and
 * "refused" the rest.
 */
const block = (reason: string, setback: Setback = 'refused'): ToolDecision => ({ action: 'block', reason, setback });

/** Decides about one call that the server reports, in the server's own words; it may wait for the user. */
export async function decideToolCall(request: Request, host: GateHost): Promise<ToolDecision> {
  try {
    const isOwnTool = PI_TOOL_NAME_MAP.has(request.toolName);
    // A name that is neither in the map nor an MCP tool's ends here, before the checks, so no
    // permission mode can let it through.
    if (!isOwnTool && !request.toolName.startsWith('mcp__')) return block(`Unknown tool: ${request.toolName}`);
    const { path } = request.input;
    // An MCP tool may have a "path" that means something else to its server, so that one stays as
    // it is. The value is then false, and spreading false adds nothing.
    const resolved = isOwnTool && typeof path === 'string' && { path: resolveToolPath(path, host.workingDirectory) };
    const toolName = resolveToolName(request.toolName);
    const input = normalizeToolInput(toolName, { ...request.input, ...resolved });
    const decision = await decide({ ...request, toolName, input }, host);
    // A plain permission is enough only if the input is still what the server sent. With a
    // resolved path it becomes a modification, so that the tool opens the very path that was
    // checked.
    if (decision.action === 'block' || (decision.action === 'allow' && !resolved)) return decision;
    const allowed = decision.action === 'modify' ? decision.input : input;
    // The copy is looked for after the permission, so a refused document isn't opened for it.
    const copied = toolName === 'Read' ? await readCopy(allowed, host) : undefined;
    return copied ?? { action: 'modify', input: toServerInput(toolName, allowed) };
  } catch (error) {
    return block(`The permission check failed, so the call was refused: ${String(error)}`);
  }
}

/** The library's own tool shows the bytes of a document, which say nothing to a model. */
async function readCopy(input: ToolInput, { onFileRead }: GateHost): Promise<ToolDecision | undefined> {
  const verdict = await findReadableCopy(input.file_path, [], onFileRead);
  if (!verdict) return undefined;
  if ('refuse' in verdict) return block(verdict.refuse);
  // Only the path changes: a read of "report.pdf" from offset 9 becomes one of its text copy from
  // offset 9.
  return { action: 'modify', input: toServerInput('Read', { ...input, file_path: verdict.redirectTo }) };
}

/** The library takes every text for UTF-8, and would write the letters back that it could not read. */
function wouldGarble(path: string): boolean {
  // A file that can't be read, such as a missing one, gives false and is left to the tool itself.
  return attempt(() => !isUtf8(readFileSync(path)), false);
}

async function decide(call: Request, host: GateHost): Promise<ToolDecision> {
  const { toolName, input } = call;
  // Comes before the checks, so automations hear of calls that are refused later, and it is
  // awaited, so the checks start after it.
  await host.emitAutomationEvent('PreToolUse', { tool_name: toolName, tool_input: input });
  if (toolName === 'Read') host.prerequisiteManager.trackReadTool(input);
  const path = typeof input.file_path === 'string' ? input.file_path : '';
  // A function, because an activated source changes the outcome and the checks then have to run on
  // a fresh context.
  const check = () =>
    runPreToolUseChecks({
      ...contextOf(toolName, call.toolCallId ?? '', input, host),
      shellFolder: host.workingDirectory,
    });
  let result = check();
  if (result.type === 'source_activation_needed') {
    const refusal = await activateSource(result, host);
    if (refusal) return block(refusal);
    // Runs once more and no further: if the source is still inactive now, settle() refuses the
    // call.
    result = check();
  }
  const note = () => {
    if (toolName === 'Read') host.knownFiles.noteRead(path);
    if (toolName === 'Write' || toolName === 'Edit') host.knownFiles.noteChange(path);
  };
  // A look at the file may be the very thing that was refused or is asked about.
  const mayLook = result.type !== 'block' && (result.type !== 'prompt' || result.promptType === 'file_write');
  // Has to come before note(). If the model read "a" and somebody wrote "b" since, the stamps
  // differ and the write is refused; a file that doesn't exist yet passes.
  if (mayLook && toolName === 'Write' && !host.knownFiles.isKnown(path)) return block(UNREAD);
  if (mayLook && toolName === 'Edit' && wouldGarble(path)) return block(NOT_UTF8);
  // For a question about writing a file this is done before the user answers, so the mark rests on
  // the file as it was just checked.
  if (mayLook) note();
  const decision = await settle(call, result, host);
  // With another kind of question the file is left alone until the user has agreed, and after a
  // refusal nothing is noted.
  if (!mayLook && decision.action !== 'block') note();
  return decision;
}

/**
 * Turns the outcome of the checks into a decision. Of its cases only the prompt has to wait.
 */
async function settle(call: Request, result: PreToolUseCheckResult, host: GateHost): Promise<ToolDecision> {
  switch (result.type) {
    case 'modify':
      return { action: 'modify', input: result.input };
    case 'block':
      reportBlock(call.toolName, result.reason, host);
      return block(result.reason, result.source === 'mode' ? 'blocked' : 'refused');
    case 'source_activation_needed':
      // The checks ended before they asked the user, so this is no permission.
      return block(inactiveSource(result));
    case 'prompt':
      return askUser(call, result, host);
    default:
      return { action: 'allow' };
  }
}

const inactiveSource = ({ sourceSlug, sourceExists }: ResultOf<'source_activation_needed'>) =>
  sourceExists
    ? `Source "${sourceSlug}" is not active. Activate it by @mentioning it in your message or via the source icon at the bottom of the input field.`
    : `Source "${sourceSlug}" is not available yet. It needs to be created and configured first.`;

/** Mentioning a source doesn't help when the user is signed out of it. */
export function missingSignIn(slug: string, { sourceManager }: Pick<GateHost, 'sourceManager'>): string | undefined {
  // The chain gives a text only if the source exists, needs a sign-in and has a tool for it;
  // otherwise the caller falls back on its own message.
  const source = sourceManager.getAllSources().find(({ config }) => config.slug === slug);
  const tool = source && sourceNeedsAuthentication(source) && getAuthToolName(source);
  return tool ? `The user is not signed in to source "${slug}". Ask for a sign-in with ${tool}.` : undefined;
}

/** Gives the reason when it fails. */
async function activateSource(needed: ResultOf<'source_activation_needed'>, host: GateHost) {
  const { sourceSlug, sourceExists } = needed;
  try {
    // A host without a handler for this and a handler that says no come to the same: the source
    // stays inactive.
    if (!(await host.onSourceActivationRequest?.(sourceSlug)))
      return missingSignIn(sourceSlug, host) ?? inactiveSource(needed);
  } catch (error) {
    // For a source that doesn't exist the error says less than the advice to create it.
    return sourceExists ? `Source "${sourceSlug}" could not be activated: ${String(error)}` : inactiveSource(needed);
  }
  // Stands outside the try, so an error from here isn't reported as a failed activation but goes
  // up to decideToolCall().
  host.onSourceActivated(sourceSlug);
  return undefined;
}

async function askUser(call: Request, prompt: ResultOf<'prompt'>, host: GateHost): Promise<ToolDecision> {
  const { toolName, toolCallId: toolUseId, input } = call;
  // The result's own type is just "prompt", so it is dropped and promptType takes its place in the
  // request. The modified input is held back for the answer.
  const { type: _type, promptType, modifiedInput, ...shown } = prompt;
  // Not awaited, so the question to the user doesn't wait for automations.
  void host.emitAutomationEvent('PermissionRequest', { tool_name: toolName, tool_input: input });
  const request = { ...shown, toolUseId, toolName, type: promptType };
  // The user sees what a whole file would replace, and may take long to answer.
  const stamp = toolName === 'Write' && stampOfFile(prompt.command);
  // The signal ends with the turn, so a question doesn't outlive the turn that raised it.
  const allowed = await host.permissions.ask(request, host.signal);
  // Has to come before the next line, which would take a missing handler for a denial by the user.
  if (allowed === undefined) return block('No permission handler available');
  if (!allowed) return block('Permission denied by user.', 'denied');
  // For a Write the prompt's command is the path of the file. The earlier check of what the model
  // knows was made before the wait, so a change during it shows only here.
  if (toolName === 'Write' && stampOfFile(prompt.command) !== stamp) {
    return block('The file has changed since the user was asked, so it was not written. Read it again first.');
  }
  return modifiedInput ? { action: 'modify', input: modifiedInput } : { action: 'allow' };
}
