/*
 * Stops direct tool calls on configuration files in two ways. validateConfigWrite works out the
 * text a file would have after a Write or Edit and refuses it when the validator finds errors. The
 * two redirect functions answer with a message that names the command line tool to use instead:
 * getConfigDomainBashRedirect for the words of a shell command, getConfigCliRedirect for the path
 * of a file tool. Both turn paths into workspace-relative ones and compare them with scope
 * patterns. A result of undefined or valid lets the call go on to whatever the caller checks next.
 */
import { readFileSync } from 'node:fs';
import { resolve } from 'node:path';
import { validateConfigFileContent } from '../../config/validators/all.ts';
import {
  detectAppConfigFileType,
  detectConfigFileType,
  type ConfigFileDetection,
  type ConfigFileType,
} from '../../config/validators/detection.ts';
import { formatValidationResult } from '../../config/validators/format.ts';
import { normalizePath } from '../../utils/paths.ts';
import {
  getCliDomainPolicy,
  VELTO_AGENTS_CLI_BASH_GUARD_SCOPE_ENTRIES,
  VELTO_AGENTS_CLI_WORKSPACE_SCOPE_ENTRIES,
  type CliNamespace,
} from '../../permissions/rules/agent-cli-domains.ts';
import { usualPathOf } from '../../workspaces/places.ts';
import type { ToolInput } from './input.ts';

const CONFIG_WRITE_TOOLS: ReadonlySet<string> = new Set(['Write', 'Edit']);
/**
 * Labels are closed to Read as well, while the other configuration files are redirected only for
 * the two writing tools.
 */
const LABELS_BLOCKED_FILE_TOOLS: ReadonlySet<string> = new Set(['Read', 'Write', 'Edit']);

const text = (value: unknown) => (typeof value === 'string' ? value : undefined);

/**
 * The workspace's own files are tried first; a path is looked up among the application's files
 * when that finds nothing.
 */
const detect = (path: string, root: string): ConfigFileDetection | null =>
  detectConfigFileType(path, root) ?? detectAppConfigFileType(path);

type ConfigWriteResult = { valid: true } | { valid: false; error: string };

/** Keeps an agent from leaving a configuration file that nothing can read. */
export function validateConfigWrite(
  toolName: string,
  input: ToolInput,
  workspaceRootPath: string,
  onDebug?: (message: string) => void,
): ConfigWriteResult {
  const path = text(input.file_path);
  if (!CONFIG_WRITE_TOOLS.has(toolName) || !path) return { valid: true };
  // The detection depends on the path alone, so an ordinary file passes without being read or
  // parsed.
  const detection = detect(path, workspaceRootPath);
  // A Write carries the whole new text, but an Edit carries just the replacement, so its outcome
  // has to be computed from the file on disk.
  const content = detection && (toolName === 'Write' ? text(input.content) : editedText(path, input));
  const result = detection && content ? validateConfigFileContent(detection, content) : null;
  if (!detection || !result || result.valid) return { valid: true };
  const { displayFile } = detection;
  onDebug?.(`Config validation blocked ${toolName} to ${displayFile}: ${result.errors.length} errors`);
  const found = formatValidationResult(result);
  const error = `Cannot write invalid config to ${displayFile}.\n\n${found}\n\nFix the errors above and try again.`;
  return { valid: false, error };
}

/** One of the several replacements that the coding agent makes in one call. */
const applyEdit = (content: string, { oldText, newText }: ToolInput) =>
  content.replace(text(oldText) ?? '', () => text(newText) ?? '');

/**
 * Computes what the file would hold without writing it. Several edits run in order, each on the
 * result of the one before: with "a=1", the edits a→b and b→c give "c=1".
 */
function editedText(path: string, input: ToolInput): string | undefined {
  const [before, after] = [text(input.old_string) ?? '', text(input.new_string) ?? ''];
  try {
    const current = readFileSync(path, 'utf8');
    if (Array.isArray(input.edits)) return input.edits.reduce(applyEdit, current);
    // A function, since "$&" and the like in the new text would be read as patterns.
    return input.replace_all === true ? current.replaceAll(before, () => after) : current.replace(before, () => after);
  } catch {
    // A missing or unreadable file gives no text to judge, and validateConfigWrite then lets the
    // call through.
    return undefined;
  }
}

/** The path inside the workspace, with "/"; undefined outside it and for the workspace itself. */
export function getWorkspaceRelativePath(
  filePath: string,
  workspaceRootPath: string,
  workingDirectory?: string,
): string | undefined {
  // Exactly one slash at the end keeps a sibling out: with "/ws/" as root, "/ws-old/a" does not
  // match, though it begins with "/ws".
  const root = normalizePath(resolve(workspaceRootPath)).replace(/\/?$/, '/');
  // An absolute filePath ignores the base folder; a relative one starts from the working
  // directory, or from the workspace if none is given.
  const path = normalizePath(resolve(workingDirectory ?? workspaceRootPath, filePath));
  return path.startsWith(root) ? usualPathOf(path.slice(root.length)) : undefined;
}

export function matchesPathScope(relativePath: string, scope: string): boolean {
  if (scope.endsWith('/**')) {
    const folder = scope.slice(0, -'/**'.length);
    return relativePath === folder || relativePath.startsWith(`${folder}/`);
  }
  // The text between the stars is escaped, so the dot in "config.json" matches a dot and not just
  // any character.
  const literal = scope.split('*').map((part) => part.replace(/[.+^${}()|[\]\\?]/g, '\\$&'));
  return new RegExp(`^${literal.join('[^/]+')}$`).test(relativePath);
}

export function buildCliDomainBlockMessage(namespace: CliNamespace, context: string): string {
  const { helpCommand = '', quickExamples = [] } = getCliDomainPolicy(namespace) ?? {};
  return [
    context,
    `Use \`velto-agent ${namespace} ...\` instead.`,
    `Run \`${helpCommand}\` for the full ${namespace} command reference.`,
    '',
    namespace === 'label' ? 'Quick examples:' : 'Examples:',
    ...quickExamples.map((example) => `  ${example}`),
  ].join('\n');
}

const OWN_COMMAND = /^velto-agent\s+(?:label|automation|source|skill)\b/;
/**
 * Quoted text stays one word, spaces included, and an unquoted word ends at a shell operator:
 * "cat<labels/a.json" gives "cat" and "labels/a.json". The g flag is required by matchAll.
 */
const WORDS = /'([^']*)'|"([^"]*)"|[^\s'";|&()<>]+/g;

export function getConfigDomainBashRedirect(
  input: ToolInput,
  workspaceRootPath: string,
  workingDirectory?: string,
): { message: string } | undefined {
  const command = text(input.command)?.trim() ?? '';
  if (OWN_COMMAND.test(command)) return undefined;
  for (const [word, single, double] of command.matchAll(WORDS)) {
    // The groups hold the text without its quotes; for an unquoted word both are undefined and the
    // whole match counts.
    const candidate = (single ?? double ?? word).trim();
    // A word is resolved as a path if it has a slash or backslash or ends in .json or .jsonl,
    // which passes over program names and most options.
    if (!/[/\\]|\.jsonl?$/.test(candidate)) continue;
    const path = getWorkspaceRelativePath(candidate, workspaceRootPath, workingDirectory);
    const entry =
      path !== undefined &&
      VELTO_AGENTS_CLI_BASH_GUARD_SCOPE_ENTRIES.find(({ scope }) => matchesPathScope(path, scope));
    if (!entry) continue;
    const what = entry.namespace === 'label' ? 'the workspace labels/ folder' : `\`${path}\``;
    const context = `Direct Bash operations targeting ${what} are blocked.`;
    // The first guarded path decides, so the message speaks of one path even if the command names
    // several.
    return { message: buildCliDomainBlockMessage(entry.namespace, context) };
  }
  return undefined;
}

/**
 * A kind of file that is not listed here has no namespace, and getConfigCliRedirect then lets the
 * call pass.
 */
const NAMESPACES: Readonly<Partial<Record<ConfigFileType, CliNamespace>>> = {
  source: 'source',
  skill: 'skill',
  labels: 'label',
  automations: 'automation',
  permissions: 'permission',
};

export function getConfigCliRedirect(
  toolName: string,
  input: ToolInput,
  workspaceRootPath: string,
  workingDirectory?: string,
): { message: string } | undefined {
  const filePath = text(input.file_path);
  if (!filePath) return undefined;
  const path = getWorkspaceRelativePath(filePath, workspaceRootPath, workingDirectory);
  const isLabel =
    path !== undefined &&
    VELTO_AGENTS_CLI_WORKSPACE_SCOPE_ENTRIES.some(
      ({ namespace, scope }) => namespace === 'label' && matchesPathScope(path, scope),
    );
  // This comes before the detection below because that one is skipped for Read, and so that a
  // write to labels gets the message about the folder.
  if (isLabel && LABELS_BLOCKED_FILE_TOOLS.has(toolName)) {
    return { message: buildCliDomainBlockMessage('label', `Direct ${toolName} operations in labels/ are blocked.`) };
  }
  const detection = CONFIG_WRITE_TOOLS.has(toolName) ? detect(filePath, workspaceRootPath) : null;
  const namespace = detection && NAMESPACES[detection.type];
  if (!namespace) return undefined;
  const context = `Direct ${toolName} operations in ${detection.displayFile} are blocked.`;
  return { message: buildCliDomainBlockMessage(namespace, context) };
}
