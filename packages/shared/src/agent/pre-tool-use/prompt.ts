/*
 * Decides in Ask mode whether a tool call runs silently or which question the user sees.
 * shouldPromptInAskMode gathers the call, the merged rules and the folders into one Question, and
 * askAbout passes it to the function for files, commands, APIs, MCP tools or the rest. Each of
 * these weighs rules and remembered approvals and returns undefined to let the call run. Two
 * checks surround this: foreign shares are asked about before any approval is consulted, and shell
 * commands that may read secrets after everything else has let them pass. A prompt with a null
 * coverage offers no lasting approval.
 */
import { isPathSegment } from '@velto/core/path-segment';
import { sourceToolName } from '@velto/core/tool-names';
import { dirname } from 'node:path';
import { quote, say, tell } from '../../i18n/say.ts';
import { validateCommandLine } from '../../permissions/commands/index.ts';
import { namesForeignShare } from '../../permissions/gate/foreign-shares.ts';
import { FILE_WRITE_TOOLS, shouldAllowToolInMode, writtenPath } from '../../permissions/gate/mode-gate.ts';
import { apiCallOf, isApiCallAllowedWithConfig, isApiTool } from '../../permissions/gate/mode-gate-sources.ts';
import { expandHome } from '../../permissions/gate/mode-paths.ts';
import { findOpenPrograms } from '../../permissions/gate/read-only-shell.ts';
import { leadsToOurs, mayReadSecrets } from '../../permissions/gate/secret-places.ts';
import { isHarmlessOwnTool } from '../../permissions/gate/tool-kinds.ts';
import { findUnseenCode } from '../../permissions/gate/unseen-code.ts';
import { classifyAdminApproval } from '../../permissions/approvals/permission-admin.ts';
import { findUncovered } from '../../permissions/approvals/permission-coverage.ts';
import { findUnseenFolder, type ChatFolders } from '../../permissions/approvals/seen-places.ts';
import { toolApprovalKey } from '../../permissions/approvals/remember-approval.ts';
import { findRightsFiles, writtenFile } from '../../permissions/approvals/rights-files.ts';
import type { PermissionManager } from '../../permissions/permission-manager.ts';
import {
  permissionsConfigCache,
  type MergedPermissionsConfig,
  type PermissionsContext,
} from '../../permissions/rules/permissions-config.ts';
import { onlyShipped } from '../../permissions/rules/permissions-defaults.ts';
import { loadSourceConfig } from '../../sources/storage.ts';
import { expandPath } from '../../utils/paths.ts';
import { actsFreely } from './free-calls.ts';
import type { ToolInput } from './input.ts';
import type { PreToolUseContext } from './types.ts';
import { requestedChanges } from './requested-changes.ts';
import type { AskModePrompt } from '../../permissions/permission-request.ts';

/**
 * Matches source_credential_prompt and each name that starts with source_ and ends in
 * oauth_trigger, with or without word characters between.
 */
const SIGN_IN_TOOL = /^mcp__session__source_(credential_prompt|\w*oauth_trigger)$/;

/**
 * Built once per call and passed along unchanged, so that each asking function judges by the same
 * rules and folders.
 */
interface Question {
  toolName: string;
  input: ToolInput;
  manager: PermissionManager;
  config: MergedPermissionsConfig;
  workspaceRootPath: string;
  plansFolderPath: string | undefined;
  shellFolder: string | undefined;
  onApproved: PreToolUseContext['onApproved'];
  debug: (message: string) => void;
}

/** The question that Ask mode puts to the user, or undefined where the call may run without one. */
export function shouldPromptInAskMode(
  toolName: string,
  input: ToolInput,
  permissionManager: PermissionManager,
  permissionsContext: PermissionsContext,
  plansFolderPath?: string,
  onDebug?: (message: string) => void,
  { shellFolder, onApproved }: Pick<PreToolUseContext, 'shellFolder' | 'onApproved'> = {},
): AskModePrompt | undefined {
  const question: Question = {
    toolName,
    input,
    manager: permissionManager,
    config: permissionsConfigCache.getMergedConfig(permissionsContext),
    workspaceRootPath: permissionsContext.workspaceRootPath,
    plansFolderPath,
    shellFolder,
    onApproved,
    debug: (message) => onDebug?.(message),
  };
  const { workingDirectory } = permissionManager;
  // Has to come first, since a remembered approval or a reading rule inside askAbout would
  // otherwise let the call run without a question.
  if (namesForeignShare(toolName, input, [workingDirectory, shellFolder, question.workspaceRootPath])) {
    return askInAnyCase(question);
  }
  const folders = { workingDirectory, shellFolder };
  const isGuarded = () => toolName === 'Bash' && mayReadSecrets(String(input.command), folders);
  // The test for secrets runs only if askAbout had nothing to ask, so a question with a more
  // precise coverage is not replaced.
  return askAbout(question) ?? (isGuarded() ? askInAnyCase(question) : undefined);
}

/**
 * The order matters where a name fits several kinds, because the first match decides which
 * approvals count and what the prompt shows.
 */
function askAbout(question: Question): AskModePrompt | undefined {
  const { toolName, input } = question;
  if (FILE_WRITE_TOOLS.has(toolName)) return askAboutFile(question);
  if (toolName === 'Bash') return askAboutCommand(question);
  // Before the other tools of sources: its question must show what the call does, and its approval must cover only
  // that.
  if (isApiTool(toolName)) return askAboutApi(question);
  if (toolName.startsWith('mcp__')) return askAboutMcpTool(question);
  return isHarmlessOwnTool(toolName, input) ? undefined : askAboutOtherTool(question);
}

const foldersOf = ({ manager, workspaceRootPath, plansFolderPath }: Question): ChatFolders => ({
  workingDirectory: manager.workingDirectory,
  workspaceRootPath,
  ownFolder: plansFolderPath && dirname(plansFolderPath),
});

const questionAboutCommand = (command: string): AskModePrompt => ({
  promptType: 'bash',
  ...tell({ description: say('engine.permission.execute', { command }) }),
  saysCommand: true,
  command,
});

/** Asks also about what only reads or was allowed for good. */
function askInAnyCase({ toolName, input }: Question): AskModePrompt {
  const prompt = toolName === 'Bash' ? questionAboutCommand(String(input.command)) : questionAboutTool(toolName, input);
  return { ...prompt, coverage: null };
}

/**
 * Callers pass false for isCovered when the approval exists but does not reach this case; the
 * manager is then not consulted.
 */
function wasApproved({ toolName, manager, debug }: Question, isCovered = true): boolean {
  const isKnown = isCovered && manager.isCommandWhitelisted(toolApprovalKey(toolName));
  if (isKnown) debug(`Auto-allowing "${toolName}" (previously approved)`);
  return isKnown;
}

/** What an approval for this tool has to remember to cover a file; undefined where it is asked about each time. */
const findUnseen = (question: Question, toolName: string, path: string) =>
  findRightsFiles(question.workspaceRootPath, question.manager.workingDirectory)(path)
    ? undefined
    : findUnseenFolder(expandHome(path), foldersOf(question), question.manager.seenWith(toolApprovalKey(toolName)));

function askAboutFile(question: Question): AskModePrompt | undefined {
  const { toolName, input } = question;
  const path = writtenPath(toolName, input) ?? 'unknown';
  // Three outcomes: an empty list means that earlier approvals cover the folder, a filled one
  // names what a new approval has to remember, and undefined means that the file is asked about
  // each time.
  const sees = findUnseen(question, toolName, path);
  // An undefined list fails this comparison as well, so such a file is asked about even if the
  // tool was approved.
  if (wasApproved(question, sees?.length === 0)) return undefined;
  // The preview shows one replacement.
  const description = input.replace_all
    ? say('engine.permission.everyOccurrence', { tool: toolName, path })
    : quote([toolName, path].join(': '));
  // Picked one by one, so that nothing else in the input gets into the payload.
  const { cell_id, edit_mode, new_source } = input;
  // A notebook has no preview.
  const content =
    toolName === 'NotebookEdit'
      ? payloadOf({ cell_id, edit_mode, new_source })
      : { changes: requestedChanges(toolName, input) };
  const command = writtenFile(path, question.manager.workingDirectory);
  // The description shows the path as the tool gave it. If the resolved path differs, or the
  // description speaks of each occurrence, the prompt must not claim that the command is already
  // in it.
  const saysCommand = !input.replace_all && path === command;
  const covered = sees ? { sees } : { coverage: null };
  return { promptType: 'file_write', ...tell({ description }), saysCommand, command, ...content, ...covered };
}

function askAboutCommand(question: Question): AskModePrompt | undefined {
  const { input, manager, config, workspaceRootPath, shellFolder, debug } = question;
  const command = typeof input.command === 'string' ? input.command : '';
  // Comes before all rules and approvals, so a command that needs administrator consent gets its
  // own prompt even if it was allowed earlier.
  const admin = classifyAdminApproval(command);
  if (admin) return admin;
  const base = manager.getBaseCommand(command);
  const reading = validateCommandLine(command, config);
  const folders = { workingDirectory: manager.workingDirectory, shellFolder };
  // A rule of the user's that lets a program run the project's code says nothing of code that nobody has seen.
  const isFree = reading.allowed && !findUnseenCode('Bash', input, workspaceRootPath, folders, config);
  // onlyShipped returns the very array it was given when it can't tell the rules apart. The
  // comparison further down is by identity, so a copy made here would let the user's rules pass as
  // shipped ones.
  const shipped = onlyShipped(config.readOnlyBashPatterns);
  const open = findOpenPrograms(command, shipped);
  // Both conditions are needed: the rules allow the line, and no program in it remains open. If
  // findOpenPrograms gave no answer, the size is undefined and the command goes on to the slower
  // checks.
  if (isFree && open?.size === 0) {
    debug(`Auto-allowing read-only command: ${base}`);
    return undefined;
  }
  const asked = questionAboutCommand(command);
  // A line that could not be judged gets the plain question at once, since the search for
  // uncovered parts would have no reliable reading to start from.
  if (!reading.allowed && reading.reason.isUndecided) return asked;
  // Where the shipped rules can't be told from the user's, none counts.
  const sure = shipped === config.readOnlyBashPatterns ? [] : shipped;
  // A line that the rules allow gets this far if it runs unseen code or has open programs. Here
  // the user's own patterns must not count again, or they would answer the very doubt that led
  // here.
  const rules = reading.allowed ? { ...config, readOnlyBashPatterns: sure } : config;
  // Filled at the first path that is asked about and reused for the others in this command; a line
  // without such paths never builds it.
  let rightsFiles: ReturnType<typeof findRightsFiles> | undefined;
  const uncovered = findUncovered(command, manager, rules, {
    ...foldersOf(question),
    open,
    shellFolder,
    grantsRights: (path) => (rightsFiles ??= findRightsFiles(workspaceRootPath, manager.workingDirectory))(path),
    mayWriteTo: (path) =>
      manager.isCommandWhitelisted(toolApprovalKey('Write')) &&
      !leadsToOurs(path) &&
      findUnseen(question, 'Write', path)?.length === 0,
  });
  if (uncovered) {
    const { command: uncoveredCommand, sees, isExact } = uncovered;
    // What is asked about even so gets no offer of an "always allow", which would be given in vain.
    const covered = sees ? { sees, isExact } : { coverage: null };
    // uncoveredCommand is left out when undefined, so the key exists only if one part of the line
    // is to be named.
    return { ...asked, ...(uncoveredCommand !== undefined && { uncoveredCommand }), ...covered };
  }
  // The line could be read a moment ago, so time has run out.
  if (!open) return asked;
  debug(`Auto-allowing "${base}" (previously approved)`);
  // Reported only for commands that run on an earlier approval; the read-only return above does
  // not call it.
  question.onApproved?.(command);
  return undefined;
}

const sourceOf = ({ toolName, workspaceRootPath }: Question): string | undefined => {
  // The slug is the second part of the name: "mcp__linear__create" gives "linear". It is tested
  // before it is used to load a source.
  const slug = toolName.split('__')[1] ?? '';
  return isPathSegment(slug) ? loadSourceConfig(workspaceRootPath, slug)?.name : undefined;
};

/**
 * Gives an object to spread: undefined, null or an empty record adds no payload key, while {"id":
 * 1} adds its indented JSON.
 */
const payloadOf = (sent: unknown) =>
  Object.keys(sent ?? {}).length > 0 ? { payload: JSON.stringify(sent, null, 2) } : {};

function askAboutApi(question: Question): AskModePrompt | undefined {
  const { method, path, address } = apiCallOf(question.input);
  // The method is put in capitals, so "post" and "POST" to one address share one remembered
  // approval.
  const command = `${method.toUpperCase()} ${address}`;
  // The rules are asked before the approvals. The approval key includes the method and address, so
  // a yes to one call says nothing about another address of the same tool.
  if (isApiCallAllowedWithConfig(method, path, question.config, question.toolName, address)) {
    question.debug(`Auto-allowing API "${command}" (whitelisted in permissions.json)`);
    return undefined;
  }
  if (question.manager.isCommandWhitelisted(toolApprovalKey(question.toolName, command))) {
    question.debug(`Auto-allowing API "${command}" (previously approved)`);
    return undefined;
  }
  const { words: description } = quote(['API', command].join(': '));
  const source = sourceOf(question);
  return {
    promptType: 'api_mutation',
    source,
    description,
    saysCommand: true,
    command,
    // A GET has them in its address.
    ...(method.toUpperCase() !== 'GET' && payloadOf(question.input.params)),
  };
}

/** Nothing here knows what the tool does, so the user sees all that it was given. */
const questionAboutTool = (toolName: string, input: ToolInput): AskModePrompt => ({
  promptType: 'mcp_mutation',
  ...tell({ description: say('engine.permission.tool', { tool: toolName }) }),
  command: `${toolName} ${JSON.stringify(input, null, 2)}`,
});

const askAboutOtherTool = (question: Question): AskModePrompt | undefined =>
  wasApproved(question) ? undefined : questionAboutTool(question.toolName, question.input);

/** Named by its source, whose form or page then says the rest. */
function questionAboutSignIn({ toolName, input, workspaceRootPath }: Question): AskModePrompt {
  const slug = String(input.sourceSlug);
  // A slug for which no source is stored is shown as it stands.
  const source = loadSourceConfig(workspaceRootPath, slug)?.name ?? slug;
  return {
    promptType: 'mcp_mutation',
    ...tell({ description: say('engine.permission.signIn', { source }) }),
    command: toolName,
  };
}

/**
 * An approval in a chat covers the folder in which it works. If an agent chose one of settings for it, a yes to notes
 * there would be one to all rules.
 */
function startsInSettings(question: Question): boolean {
  const { workingDirectory } = question.input;
  // A new session without a folder of its own names no new place, so there is nothing to examine.
  if (question.toolName !== 'mcp__session__spawn_session' || typeof workingDirectory !== 'string') return false;
  const folders = foldersOf(question);
  const path = expandPath(workingDirectory, folders.workingDirectory);
  // With an empty set no earlier approval counts, so undefined here means a place that can't be
  // covered by any. The chat's own folder is exempt, since the new session would reach nothing
  // that this one does not.
  return path !== folders.workingDirectory && findUnseenFolder(path, folders, new Set()) === undefined;
}

function askAboutMcpTool(question: Question): AskModePrompt | undefined {
  const { toolName, input, plansFolderPath } = question;
  const isFree = actsFreely(toolName, input) || startsInSettings(question);
  // A function, so that the mode check is skipped for a call that acts freely. Starting a session
  // needs no consent by itself, and other tools need none if safe mode would allow them.
  const needsNoConsent = () =>
    toolName === 'mcp__session__spawn_session' ||
    shouldAllowToolInMode(toolName, input, 'safe', { plansFolderPath }).allowed;
  // A call that acts freely can't leave here, whatever was approved, and its prompt below carries
  // a null coverage so that no lasting approval is offered.
  if (!isFree && (needsNoConsent() || wasApproved(question))) return undefined;
  if (SIGN_IN_TOOL.test(toolName)) return questionAboutSignIn(question);
  // The model's two explanatory keys are not sent to the tool, so the payload that the user sees
  // leaves them out.
  const { _intent, _displayName, ...given } = input;
  const source = sourceOf(question);
  // Used when no source is found: "mcp__linear__create_issue" becomes "linear/create_issue".
  const name = toolName.slice('mcp__'.length).replaceAll('__', '/');
  const { words: description } = quote(source ? sourceToolName(toolName, source) : ['MCP', name].join(': '));
  const asked = { source, description, saysCommand: true, command: toolName };
  const prompt: AskModePrompt = { promptType: 'mcp_mutation', ...asked };
  return { ...prompt, ...payloadOf(given), ...(isFree && { coverage: null }) };
}
