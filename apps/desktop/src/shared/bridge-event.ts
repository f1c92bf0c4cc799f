/** The first window begins to load before the application can say where its server is, and hears by this that it can. */
export const BRIDGE_EVENT = 'velto-bridge';
