/** What our rules use of the linter's interface, for which it ships no types. */
export interface SyntaxNode {
  type: string;
}

interface RuleContext {
  filename: string;
  report(finding: { node: SyntaxNode; message: string }): void;
}

export interface Rule {
  meta: { type: 'problem' | 'suggestion'; docs: { description: string } };
  create(context: RuleContext): Record<string, (node: never) => void>;
}
