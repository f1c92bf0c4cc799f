export { bootstrapServer, type BootstrapServerOptions, type BootstrapServerResult } from './bootstrap-server.ts';
export { acquireServerLock, lockFile, recordServerAddress, releaseServerLock } from './lock-file.ts';
export { MIN_TOKEN_LENGTH, validateTokenEntropy } from './token.ts';
