/*
 * Walks the syntax tree of a parsed shell line and returns the first finding, or undefined when
 * the whole line passes. Lists, pipelines and subshells are taken apart recursively until simple
 * commands remain; their words, assignments and redirects are checked here, and only then does the
 * caller's judge decide on the command itself.
 */
import type { AndOr, Command, CompoundList, ParsedScript, PipelineNode, Redirected, Statement } from 'unbash';
import type { ValidationReason, WriteExemption } from '../types.ts';
import { checkRedirect } from './redirects.ts';
import type { CommandJudge, SimpleCommand } from './simple-command.ts';
import { checkWordForExpansions, readWord } from './words.ts';

export interface LineRules {
  judge: CommandJudge;
  mayWriteTo?: WriteExemption | undefined;
}

type Node = Statement | AndOr | PipelineNode;
type Finding = ValidationReason | undefined;

/** The first thing in the line that the rules don't let pass. */
export function checkScript(script: ParsedScript | CompoundList, rules: LineRules): Finding {
  return first(script.commands, (node) => checkNode(node, rules));
}

function checkNode(node: Node, rules: LineRules): Finding {
  switch (node.type) {
    case 'Statement':
      // The background mark is looked at before the command inside, so "ls &" is refused whatever
      // the judge thinks of ls.
      return node.background ? BACKGROUND : checkNode(node.command, rules);
    case 'AndOr':
    case 'Pipeline':
      return first<Node>(node.commands, (command) => checkNode(command, rules));
    case 'Subshell':
      return checkScript(node.body, rules);
    case 'Redirected':
      return checkRedirected(node, rules);
    case 'Command':
      return checkCommand(node, rules);
    default:
      // Never skipped: what is not known to be harmless is not.
      return unsupported(node.type);
  }
}

function checkRedirected({ command, redirects }: Redirected, rules: LineRules): Finding {
  // Only a subshell may carry redirects at this level; with another construct inside, the type of
  // that construct is named in the refusal.
  if (command.type !== 'Subshell') return unsupported(command.type);
  return first(redirects, (redirect) => checkRedirect(redirect, rules.mayWriteTo)) ?? checkScript(command.body, rules);
}

/**
 * Expansions, assignments and redirects are settled before the judge is asked, so it sees only
 * commands whose words have passed. An assignment is refused even when no command follows it, as
 * in "A=1".
 */
function checkCommand({ name, prefix, suffix }: Command, { judge, mayWriteTo }: LineRules): Finding {
  const finding =
    (name && checkWordForExpansions(name)) ??
    first([...prefix, ...suffix], (item) => {
      if (item.type === 'Word') return checkWordForExpansions(item);
      return item.type === 'Assignment' ? assignment(item.text) : checkRedirect(item, mayWriteTo);
    });
  if (finding) return finding;
  // Redirects are left out of the words, since they were checked above: "grep x f 2>&1" is judged
  // as "grep x f". Without a name, the judge gets an empty name and the remaining words.
  const words = [...(name ? [name] : []), ...suffix.filter((item) => item.type === 'Word')].map(readWord);
  const command: SimpleCommand = {
    name: name?.value ?? '',
    words,
    text: words.map(({ text }) => text).join(' '),
  };
  return judge(command);
}

const BACKGROUND: ValidationReason = {
  type: 'background_execution',
  explanation: 'Background execution (&) runs commands asynchronously which could hide malicious activity',
};

const assignment = (text: string): ValidationReason => ({
  type: 'env_assignment',
  explanation: `Environment variable assignment "${text}" modifies command behavior (e.g., PATH hijacking, LD_PRELOAD injection)`,
});

const unsupported = (type: string): ValidationReason => ({
  type: 'parse_error',
  error: `Unsupported shell construct: "${type}". Only simple commands, pipelines, logical expressions (&&/||), and subshells are supported in Explore mode`,
});

/**
 * Stops at the first finding, so later items are not checked and the judge is not called for them.
 * An empty list has no finding.
 */
function first<T>(items: readonly T[], check: (item: T) => Finding): Finding {
  for (const item of items) {
    const finding = check(item);
    if (finding) return finding;
  }
  return undefined;
}
