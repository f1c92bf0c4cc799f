/** What an agent's process loads before its own script (`node --require`): from then on its requests are watched. */
export * from './interceptor/install.ts';
