export { bootstrapServer, type BootstrapServerResult } from './bootstrap-server.ts';
export { validateTokenEntropy } from './token.ts';
