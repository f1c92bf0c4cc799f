/** Development instances run side by side under names and link schemes of their own. */
export const APP_NAME: string = process.env['VELTO_APP_NAME'] || 'Velto';
export const DEEPLINK_SCHEME: string = process.env['VELTO_DEEPLINK_SCHEME'] || 'velto';

export const deepLinkOf = (argv: readonly string[]): string | undefined =>
  argv.find((word) => word.startsWith(`${DEEPLINK_SCHEME}://`));
