import http from 'node:http';
import https from 'node:https';
import { defaultHttpInstance } from '@larksuiteoapi/node-sdk';

/** Sends the library's requests through the proxy, or straight again, and gives the agent for its socket. */
export function applyProxy(domain: string, proxy: string | undefined): http.Agent | undefined {
  const { Agent } = domain.startsWith('https:') ? https : http;
  const agent = proxy ? new Agent({ proxyEnv: { HTTP_PROXY: proxy, HTTPS_PROXY: proxy } }) : undefined;
  Object.assign(defaultHttpInstance.defaults, { httpAgent: agent, httpsAgent: agent });
  return agent;
}
