/*
 * Finds the file that a PowerShell line writes or reads, by looking into its syntax tree. The line
 * is unwrapped and parsed, the first pipeline is looked up, and its last command is asked for a
 * write target or its first for a read target. Within a command, a named path parameter goes
 * before the first argument without a name. Undefined stands alike for no PowerShell, a failed
 * parse and a command with no target found, so a caller can't tell these apart.
 */
import { debug } from '../../../utils/debug.ts';
import { unwrapPowerShellCommand } from './looks-like.ts';
import { isPowerShellAvailable, parseCommand } from './run-parser.ts';
import { isNode, nodesOf, type PowerShellNode } from './syntax-tree.ts';

/**
 * Names stand here in lower case, since the lookups lower the command's name first.
 */
export const WRITE_CMDLETS: ReadonlySet<string> = new Set(['out-file', 'set-content', 'add-content']);
const READ_CMDLETS: ReadonlySet<string> = new Set(['get-content', 'gc', 'type']);

const isParameter = (node: PowerShellNode | undefined) => node?.Type === 'CommandParameterAst';

export function extractStringValue(node: PowerShellNode): string | undefined {
  const isString = node.Type === 'StringConstantExpressionAst' || node.Type === 'ExpandableStringExpressionAst';
  // A string node has its Value without quotes; from other nodes' source text one quote is cut at
  // each end, so "a.txt" in quotes becomes a.txt.
  const text = isString ? node.Value : node.Text?.replace(/^["']|["']$/g, '');
  return typeof text === 'string' && text ? text : undefined;
}

export function getCommandName(command: PowerShellNode): string | undefined {
  const [first] = nodesOf(command.CommandElements);
  return first?.Type === 'StringConstantExpressionAst' ? String(first.Value) : undefined;
}

export function extractParameterValue(command: PowerShellNode, names: readonly string[]): string | undefined {
  const elements = nodesOf(command.CommandElements);
  for (const [index, element] of elements.entries()) {
    const name = isParameter(element) ? String(element.ParameterName).toLowerCase() : undefined;
    if (!names.some((wanted) => wanted.toLowerCase() === name)) continue;
    const next = elements[index + 1];
    // The value may hang on the parameter itself, as in "-Path:a.txt", or be the next element.
    // Another parameter is no value: in "-Path -Force" the first gives nothing and the search goes
    // on.
    const value = isNode(element.Argument) ? element.Argument : isParameter(next) ? undefined : next;
    if (value) return extractStringValue(value);
  }
  return undefined;
}

export function extractFirstPositionalArg(command: PowerShellNode): string | undefined {
  const elements = nodesOf(command.CommandElements);
  // Element 0 is the command's name. A parameter is passed over together with the element after
  // it: in "Out-File -Encoding utf8 a.txt" the index goes from 1 to 3 and finds a.txt.
  for (let index = 1; index < elements.length; index++) {
    if (!isParameter(elements[index])) return extractStringValue(elements[index]!);
    index++;
  }
  return undefined;
}

/** The file that one of the writing commands writes. */
export function writeTargetOf(command: PowerShellNode): string | undefined {
  if (!WRITE_CMDLETS.has(getCommandName(command)?.toLowerCase() ?? '')) return undefined;
  return extractParameterValue(command, ['FilePath', 'Path']) ?? extractFirstPositionalArg(command);
}

export function findFirstPipeline(node: PowerShellNode): PowerShellNode | undefined {
  if (node.Type === 'PipelineAst') return node;
  // Statements outside a named block stand in the end block, so that one is searched first.
  const below =
    node.Type === 'ScriptBlockAst'
      ? [node.EndBlock, node.ProcessBlock, node.BeginBlock]
      : node.Type === 'NamedBlockAst'
        ? nodesOf(node.Statements)
        : [];
  for (const child of below) {
    const found = isNode(child) ? findFirstPipeline(child) : undefined;
    if (found) return found;
  }
  return undefined;
}

/**
 * In "'x' | Out-File a.txt" the first element is an expression, so index 0 gives undefined and -1
 * gives Out-File. With a single command both give the same one.
 */
function commandAt(root: PowerShellNode, index: 0 | -1): PowerShellNode | undefined {
  const command = nodesOf(findFirstPipeline(root)?.PipelineElements).at(index);
  return command?.Type === 'CommandAst' ? command : undefined;
}

export const findFirstPipelineCommand = (root: PowerShellNode) => commandAt(root, 0);
export const findLastPipelineCommand = (root: PowerShellNode) => commandAt(root, -1);

function parseTree(command: string): PowerShellNode | undefined {
  if (!isPowerShellAvailable()) return undefined;
  const { success, ast } = parseCommand(unwrapPowerShellCommand(command) ?? command);
  return success ? ast : undefined;
}

export function extractPowerShellWriteTarget(command: string): string | undefined {
  const root = parseTree(command);
  const last = root && findLastPipelineCommand(root);
  const target = last && writeTargetOf(last);
  if (target) debug('[PowerShellValidator] Extracted write target:', target);
  return target;
}

export function extractPowerShellReadTarget(command: string): string | undefined {
  const root = parseTree(command);
  const first = root && findFirstPipelineCommand(root);
  if (!first || !READ_CMDLETS.has(getCommandName(first)?.toLowerCase() ?? '')) return undefined;
  return extractParameterValue(first, ['Path', 'LiteralPath']) ?? extractFirstPositionalArg(first);
}
