/*
 * Says which parts of a PowerShell syntax tree are refused and why: cmdlets by a lookup of their
 * name, statements by their node type, and constructs inside a command's words by a check of one
 * node. Nothing here walks down the tree by itself, so a result of undefined speaks for that one
 * node and not for those below it.
 */
import type { ValidationReason } from '../types.ts';
import { nodesOf, type PowerShellNode } from './syntax-tree.ts';

/**
 * PowerShell ignores case in names, so "Remove-Item" is looked up as "remove-item"; an entry with
 * a capital letter would never be found.
 */
export const isDangerousCmdlet = (name: string): boolean => DANGEROUS_CMDLETS.has(name.toLowerCase());

/**
 * The rows are joined and split at single blanks, so aliases can stand beside their cmdlet.
 */
const DANGEROUS_CMDLETS: ReadonlySet<string> = new Set(
  [
    'out-file set-content add-content new-item copy-item move-item remove-item rename-item clear-content',
    'invoke-expression iex invoke-command icm start-process start saps invoke-item ii',
    'invoke-webrequest iwr invoke-restmethod irm',
    'set-itemproperty new-itemproperty remove-itemproperty',
    'stop-process kill stop-service start-service restart-service set-service',
    'del rd rm rmdir erase ri mi ni sp',
  ]
    .join(' ')
    .split(' '),
);

/** Statements that are refused wherever they stand. */
export const REFUSED_STATEMENTS: Readonly<Record<string, ValidationReason>> = {
  AssignmentStatementAst: { type: 'assignment', explanation: 'Variable assignment could modify state' },
  SubExpressionAst: { type: 'subexpression', explanation: '$(...) subexpressions execute embedded commands' },
  ScriptBlockExpressionAst: { type: 'script_block', explanation: 'Script blocks { } can execute arbitrary code' },
};

/**
 * Matches anywhere in the name and in any case, so "CreateInstance" and "Restart" count too.
 */
const RUNNING_METHODS = /invoke|create|start/i;

/** Finds what runs code inside a command's own words. */
export function checkForDangerousConstructs(node: PowerShellNode): ValidationReason | undefined {
  const found = `(found: ${node.Text ?? ''})`;
  switch (node.Type) {
    case 'SubExpressionAst':
      return { type: 'subexpression', explanation: `$(...) subexpression executes embedded commands ${found}` };
    case 'ScriptBlockExpressionAst':
      return { type: 'script_block', explanation: `Script block { } can execute arbitrary code ${found}` };
    case 'ExpandableStringExpressionAst':
      // Only the string's direct children are looked at; a string with plain variables gives no
      // finding here.
      return nodesOf(node.NestedExpressions).some(({ Type }) => Type === 'SubExpressionAst')
        ? { type: 'subexpression', explanation: `String contains $(...) subexpression ${found}` }
        : undefined;
    case 'InvokeMemberExpressionAst':
      // A member without a readable name counts as "invoke" and is refused.
      return RUNNING_METHODS.test(nodesOf(node.Member)[0]?.Text ?? 'invoke')
        ? { type: 'invoke_expression', explanation: `Method invocation could execute code ${found}` }
        : undefined;
    default:
      return undefined;
  }
}
