import { isMember, problem } from './syntax.ts';

const TESTS = ['startsWith', 'endsWith', 'includes'];
const MESSAGE =
  'A hard-coded slash or backslash in a path operation breaks on either Windows or Unix. ' +
  'Use pathStartsWith of @velto/core/paths, or sep of node:path.';

export const noHardcodedPathSeparator = problem('Paths are compared without a fixed separator', (report) => ({
  BinaryExpression(node) {
    const endsInSeparator = node.operator === '+' && ['/', '\\'].includes(node.right!.value as string);
    if (endsInSeparator && TESTS.some((name) => isMember(node.parent.callee, name))) report(node, MESSAGE);
  },
}));
