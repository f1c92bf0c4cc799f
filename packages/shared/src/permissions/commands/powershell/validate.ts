/*
 * Decides whether a PowerShell line may run, by walking its syntax tree until something speaks
 * against it. The line is parsed first, and a missing PowerShell, a failed parse or a complaint of
 * the parser refuses it at once. The walk then goes down through blocks and pipelines to the
 * commands, each of which is checked for its call operator, redirections and arguments before its
 * text is held against the patterns. The same rules are handed down unchanged, and the first
 * finding ends the walk. Undefined means that nothing was found.
 */
import { messageOf } from '../../../utils/message-of.ts';
import type { CommandValidationResult, CompiledBashPattern, ValidationReason, WriteExemption } from '../types.ts';
import { toCommand, unsafeCommand, type SimpleCommand } from '../bash/simple-command.ts';
import { simplerForm } from '../bash/simpler-form.ts';
import { CHECK_TIME_MS, withinTime } from '../within-time.ts';
import { checkForDangerousConstructs, isDangerousCmdlet, REFUSED_STATEMENTS } from './constructs.ts';
import { isPowerShellAvailable, parseCommand } from './run-parser.ts';
import { findNestedNodes, nodesOf, type PowerShellNode } from './syntax-tree.ts';
import { writeTargetOf } from './targets.ts';

interface Rules {
  patterns: readonly CompiledBashPattern[];
  deniedPatterns: readonly CompiledBashPattern[];
  mayWriteTo?: WriteExemption | undefined;
}

/**
 * Undefined is the good outcome here, so a check that falls through without a return lets its node
 * pass.
 */
type Finding = ValidationReason | undefined;

export function validatePowerShellCommand(
  command: string,
  patterns: readonly CompiledBashPattern[],
  deniedPatterns: readonly CompiledBashPattern[] = [],
  mayWriteTo?: WriteExemption,
): CommandValidationResult {
  const reason = findReason(command, { patterns, deniedPatterns, mayWriteTo });
  return reason ? { allowed: false, reason } : { allowed: true };
}

function findReason(command: string, rules: Rules): Finding {
  if (!isPowerShellAvailable()) {
    return { type: 'powershell_unavailable', explanation: 'PowerShell is not available on this system' };
  }
  const { success, ast, error, parseErrors } = parseCommand(command);
  if (!success || !ast) return { type: 'parse_error', error: error ?? 'Unknown parse error' };
  // PowerShell's parser can give a tree even for a line with mistakes, so having one isn't enough
  // to go on.
  if (parseErrors?.length) {
    return { type: 'parse_error', error: parseErrors.map(({ Message }) => Message).join('; ') };
  }
  // A failure thrown during the walk becomes a refusal; without the catch it would reach the
  // caller in place of a decision.
  try {
    return withinTime(CHECK_TIME_MS, () => validateNode(ast, rules));
  } catch (failure) {
    return { type: 'parse_error', error: messageOf(failure) };
  }
}

const BACKGROUND: ValidationReason = {
  type: 'background_execution',
  explanation: 'Background execution (&) could hide malicious activity',
};

function validateNode(node: PowerShellNode, rules: Rules): Finding {
  // This comes before the switch, so a refused type or a pipeline ended by & is turned down
  // whatever it contains.
  const refused = REFUSED_STATEMENTS[node.Type] ?? (node.Background === true ? BACKGROUND : undefined);
  if (refused) return refused;
  switch (node.Type) {
    case 'ScriptBlockAst':
      // A block that isn't there is no node, and nodesOf drops it.
      return first([node.BeginBlock, node.ProcessBlock, node.EndBlock].flatMap(nodesOf), rules);
    case 'NamedBlockAst':
      return first(nodesOf(node.Statements), rules);
    case 'PipelineAst':
      return first(nodesOf(node.PipelineElements), rules);
    case 'CommandAst':
      return validateCommand(node, rules);
    case 'CommandExpressionAst':
      return first(nodesOf(node.Expression), rules);
    default:
      // Types without a case of their own are checked themselves, then all nodes right below them,
      // so a command deep inside an expression still reaches validateCommand.
      return checkForDangerousConstructs(node) ?? first(findNestedNodes(node), rules);
  }
}

function first(nodes: readonly PowerShellNode[], rules: Rules): Finding {
  for (const node of nodes) {
    const finding = validateNode(node, rules);
    if (finding) return finding;
  }
  return undefined;
}

const INVOCATIONS: Readonly<Record<string, ValidationReason>> = {
  Dot: { type: 'dot_sourcing', explanation: 'Dot-sourcing (.) executes scripts in current scope' },
  Ampersand: { type: 'script_block', explanation: 'Call operator (&) executes commands/scripts' },
};

function validateCommand(command: PowerShellNode, rules: Rules): Finding {
  // A plain call has neither operator, finds no entry and goes on.
  const invocation = INVOCATIONS[String(command.InvocationOperator)];
  if (invocation) return invocation;
  for (const redirection of nodesOf(command.Redirections)) {
    const finding = checkRedirection(redirection, rules);
    if (finding) return finding;
  }
  const elements = nodesOf(command.CommandElements);
  for (const element of elements) {
    // The nodes below an argument go through validateNode, so a command in parentheses, as in
    // "Get-Content (Get-Item a.txt)", has to pass by itself and not just as part of the outer
    // text.
    const finding = checkForDangerousConstructs(element) ?? first(findNestedNodes(element), rules);
    if (finding) return finding;
  }
  const parts = elements.map(getElementText).filter(Boolean);
  const told = toCommand(parts.map((part) => ({ value: part, text: part, isPattern: false })));
  const target = writeTargetOf(command);
  // An exempt target makes the patterns needless, but only after the call operator, redirections
  // and arguments have passed. Moving this up would skip those checks.
  if (target !== undefined && rules.mayWriteTo?.(target)) return undefined;
  return isAllowed(told, rules) ? undefined : unsafeCommand(told);
}

function isAllowed(command: SimpleCommand, rules: Rules): boolean {
  // Refusal goes before permission for each form that is tried. The simpler form is asked only if
  // the text itself matches no allowed pattern, and the recursion ends when simplerForm has
  // nothing more to give.
  if (isDangerousCmdlet(command.name) || commandMatchesAnyPattern(command.text, rules.deniedPatterns)) return false;
  const simpler = simplerForm(command);
  return commandMatchesAnyPattern(command.text, rules.patterns) || (simpler !== undefined && isAllowed(simpler, rules));
}

function checkRedirection(redirection: PowerShellNode, { mayWriteTo }: Rules): Finding {
  // Other kinds, such as 2>&1, join streams and write no file.
  if (redirection.Type !== 'FileRedirectionAst') return undefined;
  const location = nodesOf(redirection.Location)[0];
  const target = location?.Text ?? 'unknown';
  if (target.toLowerCase() === '$null') return undefined;
  // Only a constant tells the path beforehand. With "> $file" the path stays undefined, no
  // exemption is asked for, and the redirection is refused.
  const path = location?.Type === 'StringConstantExpressionAst' ? String(location.Value) : undefined;
  if (path !== undefined && mayWriteTo?.(path)) return undefined;
  return { type: 'redirect', target, explanation: `File redirection to "${target}" writes to filesystem` };
}

export function getElementText(node: PowerShellNode): string {
  if (node.Type === 'StringConstantExpressionAst') return String(node.Value ?? '');
  return node.Type === 'VariableExpressionAst' ? `$${String(node.VariablePath)}` : (node.Text ?? '');
}

/** PowerShell knows no case, so neither do the patterns here. */
export function commandMatchesAnyPattern(text: string, patterns: readonly CompiledBashPattern[]): boolean {
  // The second try is made only for a regex without the i flag, as giving a flag twice makes
  // RegExp throw. So /^get-date$/ matches "Get-Date" too.
  return patterns.some(
    ({ regex }) => regex.test(text) || (!regex.ignoreCase && new RegExp(regex, `${regex.flags}i`).test(text)),
  );
}
