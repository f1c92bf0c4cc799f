import { isMember, isName, problem } from './syntax.ts';

const MESSAGE =
  'Use onOpenFile of the shell or platform context instead of openFile of the client API, ' +
  'so that the link interceptor can show in-app previews for supported file types.';

export const noDirectFileOpen = problem('Files are opened through the link interceptor', (report) => ({
  CallExpression(node) {
    if (!isMember(node.callee, 'openFile')) return;
    const api = node.callee!.object!;
    if (isMember(api, 'desktopAPI') || isName(api.callee, 'desktopApi')) report(node, MESSAGE);
  },
}));
