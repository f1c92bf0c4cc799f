import { lazyModule } from '../../utils/lazy-module.ts';

type Sdk = typeof import('@anthropic-ai/claude-agent-sdk');

const load = lazyModule<Sdk>('@anthropic-ai/claude-agent-sdk');

export const query: Sdk['query'] = (request) => load().query(request);
export const createSdkMcpServer: Sdk['createSdkMcpServer'] = (options) => load().createSdkMcpServer(options);
export const tool: Sdk['tool'] = (...definition) => load().tool(...definition);
