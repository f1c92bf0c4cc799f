import type { Rule, SyntaxNode } from '../rule.ts';

/** The members of all the kinds of node that our rules look at. */
export interface Node extends SyntaxNode {
  parent: Node;
  name?: string;
  value?: unknown;
  operator?: string;
  computed?: boolean;
  object?: Node;
  property?: Node;
  callee?: Node;
  key?: Node;
  left?: Node;
  right?: Node;
  expressions?: Node[];
  quasis?: { value: { cooked: string } }[];
}

type Report = (node: Node, message: string) => void;

export function problem(description: string, inspect: (report: Report) => Record<string, (node: Node) => void>): Rule {
  return {
    meta: { type: 'problem', docs: { description } },
    create: (context) => inspect((node, message) => context.report({ node, message })),
  };
}

export const isName = (node: Node | undefined, name: string): boolean =>
  node?.type === 'Identifier' && node.name === name;

export const isMember = (node: Node | undefined, name: string): boolean =>
  node?.type === 'MemberExpression' && isName(node.property, name);

/** Of a string, or of a template without substitutions. */
export function textOf(node: Node): string | undefined {
  if (node.type === 'Literal') return typeof node.value === 'string' ? node.value : undefined;
  return node.type === 'TemplateLiteral' && !node.expressions!.length ? node.quasis![0]!.value.cooked : undefined;
}

/** Visits each value that a style gets, in an object or as `element.style.name = …`. */
export function styleValues(name: string, visit: (value: Node) => void) {
  return {
    Property({ key, value, parent }: Node) {
      if (parent.type === 'ObjectExpression' && (isName(key, name) || textOf(key!) === name)) visit(value as Node);
    },
    AssignmentExpression({ left, right }: Node) {
      if (isMember(left, name) && !left!.computed && isMember(left!.object, 'style')) visit(right!);
    },
  };
}
