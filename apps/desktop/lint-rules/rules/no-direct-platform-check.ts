import { isMember, isName, problem } from './syntax.ts';

const MESSAGE =
  "Don't access 'navigator.platform' directly. Import from 'lib/platform.ts' instead: { isMac, isWindows, isLinux, PATH_SEP }";

export const noDirectPlatformCheck = problem('One module detects the operating system', (report) => ({
  MemberExpression(node) {
    if (isMember(node, 'platform') && isName(node.object, 'navigator')) report(node, MESSAGE);
  },
}));
