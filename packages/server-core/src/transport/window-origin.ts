/** Resolves to this machine in every browser, and keeps the pages' storage apart from other local sites'. */
export const APP_HOST_NAME = 'velto.localhost';

/** On any port: the application on another machine has its own. */
export const isAppAddress = (address: string): boolean => URL.parse(address)?.hostname === APP_HOST_NAME;

/** An agent may read a server's token in any mode, and with it a page in its browser could lift that mode. */
export const isWindowOrigin = (origin: string): boolean =>
  isAppAddress(origin) || origin === URL.parse(process.env['RENDERER_DEV_SERVER_URL'] ?? '')?.origin;
