/*
 * Passes calls on to the SDK, which is fetched through the loader at each use.
 */
import { lazyModule } from '../../utils/lazy-module.ts';
import { startInTemporaryFolder } from './process/temporary-folder.ts';

type Sdk = typeof import('@anthropic-ai/claude-agent-sdk');

export const loadSdk = lazyModule<Sdk>('@anthropic-ai/claude-agent-sdk');

/**
 * The folder's variables are spread last, so they win over the caller's environment, or the
 * process's own if none is given.
 */
export const query: Sdk['query'] = ({ prompt, options }) =>
  startInTemporaryFolder((env) =>
    loadSdk().query({ prompt, options: { ...options, env: { ...(options?.env ?? process.env), ...env } } }),
  );
export const createSdkMcpServer: Sdk['createSdkMcpServer'] = (options) => loadSdk().createSdkMcpServer(options);
export const tool: Sdk['tool'] = (...definition) => loadSdk().tool(...definition);
