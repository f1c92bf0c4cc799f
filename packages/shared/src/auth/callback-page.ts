import { callbackPageHtml, type CallbackPageOptions } from './callback-page-html.ts';
import { webAppPage } from './oauth-config.ts';

/** Apart from the page itself, which the playground draws without an environment. */
export const generateCallbackPage = (options: CallbackPageOptions): string =>
  callbackPageHtml(options, webAppPage('/'));
