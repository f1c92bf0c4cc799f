/*
 * Reports reads of isAuthenticated on a config that is itself a member, as in
 * source.config.isAuthenticated.
 */
import { isMember, problem } from './syntax.ts';

const MESSAGE =
  "Don't check a source's config.isAuthenticated directly; use isSourceUsable. " +
  'Direct checks miss sources whose auth type is "none", which count as authenticated.';

export const noInlineSourceAuthCheck = problem('One function decides whether a source may be used', (report) => ({
  MemberExpression(node) {
    // Only the target of an assignment is exempt: a value read on its right side is still
    // reported.
    const isWritten = node.parent.type === 'AssignmentExpression' && node.parent.left === node;
    if (isMember(node, 'isAuthenticated') && isMember(node.object, 'config') && !isWritten) report(node, MESSAGE);
  },
}));
