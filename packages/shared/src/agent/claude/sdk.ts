import { lazyModule } from '../../utils/lazy-module.ts';
import { startAgentProcess } from '../agent-processes.ts';

type Sdk = typeof import('@anthropic-ai/claude-agent-sdk');

export const loadSdk = lazyModule<Sdk>('@anthropic-ai/claude-agent-sdk');

export const query: Sdk['query'] = (request) => startAgentProcess(() => loadSdk().query(request));
export const createSdkMcpServer: Sdk['createSdkMcpServer'] = (options) => loadSdk().createSdkMcpServer(options);
export const tool: Sdk['tool'] = (...definition) => loadSdk().tool(...definition);
