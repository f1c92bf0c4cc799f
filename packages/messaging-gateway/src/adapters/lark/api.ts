import http from 'node:http';
import https from 'node:https';
import { Client, defaultHttpInstance } from '@larksuiteoapi/node-sdk';
import { isRecord } from '@velto/shared/utils/is-record';
import { messageOf } from '@velto/shared/utils/message-of';
import { saveAttachment, type DownloadedFile } from '../download-attachment.ts';
import { REQUEST_TIMEOUT_MS } from '../socket/socket-adapter.ts';

/** The message was recalled or deleted, is too old, or was edited too often. */
const LARK_EDIT_EXPIRED_CODES = new Set([230011, 230031, 230072, 230075, 230110]);
/** What the library says when it can't renew the token that it writes with. */
const SECRET_REFUSED = /tenant_access_token, code: 10014\b/;
const RATE_LIMIT_CODES = new Set([230020, 99991400]);

/** The library's own log would print whole requests, and the app's secret with them. */
export const noLibraryLog = { error() {}, warn() {}, info() {}, debug() {}, trace() {} };

export interface LarkApp {
  appId: string;
  appSecret: string;
  /** The open platform's address. */
  domain: string;
}

class LarkError extends Error {
  readonly larkCode: number;

  constructor(larkCode: number, reason: unknown) {
    super(`Lark error ${larkCode}: ${RATE_LIMIT_CODES.has(larkCode) ? 'Too Many Requests' : String(reason)}`);
    this.larkCode = larkCode;
  }
}

export const isLarkEditExpiredError = (error: unknown): boolean =>
  error instanceof LarkError && LARK_EDIT_EXPIRED_CODES.has(error.larkCode);

function throwIfRefused(body: unknown): void {
  if (isRecord(body) && typeof body.code === 'number' && body.code !== 0) throw new LarkError(body.code, body.msg);
}

/** Lark refuses with an HTTP error, whose reason the library buries, or with a code in an answer that looks good. */
async function checked<Answer>(request: Promise<Answer>): Promise<Answer> {
  const answer = await request.catch((error: unknown) => {
    const response = isRecord(error) && isRecord(error.response) ? error.response : {};
    if (Number(response.status) < 500) throwIfRefused(response.data);
    throw error;
  });
  throwIfRefused(answer);
  return answer;
}

export interface SentMessage {
  messageId: string;
  timestamp?: number;
}

/** Sends the library's requests through the proxy, or straight again, and gives the agent for its socket. */
export function applyProxy(domain: string, proxy: string | undefined): http.Agent | undefined {
  const { Agent } = domain.startsWith('https:') ? https : http;
  const agent = proxy ? new Agent({ proxyEnv: { HTTP_PROXY: proxy, HTTPS_PROXY: proxy } }) : undefined;
  Object.assign(defaultHttpInstance.defaults, { httpAgent: agent, httpsAgent: agent });
  return agent;
}

/** The requests that the adapter makes. */
export class LarkApi {
  readonly #client: Client;
  readonly #onSecretRefused: (error: string) => void;

  constructor(app: LarkApp, onSecretRefused: (error: string) => void) {
    this.#onSecretRefused = onSecretRefused;
    // Without a limit, one request that is never answered holds up its chat for ever.
    defaultHttpInstance.defaults.timeout = REQUEST_TIMEOUT_MS;
    this.#client = new Client({ ...app, logger: noLibraryLog });
  }

  async send(chatId: string, type: string, content: object): Promise<SentMessage> {
    const data = { receive_id: chatId, msg_type: type, content: JSON.stringify(content) };
    const answer = await this.#ask(this.#client.im.message.create({ params: { receive_id_type: 'chat_id' }, data }));
    const { message_id: messageId = '', create_time: time } = answer.data ?? {};
    return { messageId, timestamp: Number(time) || undefined };
  }

  async update(messageId: string, type: string, content: object): Promise<void> {
    const data = { msg_type: type, content: JSON.stringify(content) };
    await this.#ask(this.#client.im.message.update({ path: { message_id: messageId }, data }));
  }

  async patchCard(messageId: string, card: object): Promise<void> {
    const data = { content: JSON.stringify(card) };
    await this.#ask(this.#client.im.message.patch({ path: { message_id: messageId }, data }));
  }

  async uploadImage(image: Buffer): Promise<string> {
    const answer = await this.#ask(this.#client.im.image.create({ data: { image_type: 'message', image } }));
    if (!answer?.image_key) throw new Error('Lark image upload returned no image_key');
    return answer.image_key;
  }

  async uploadFile(file: Buffer, name: string): Promise<string> {
    const answer = await this.#ask(
      this.#client.im.file.create({ data: { file_type: 'stream', file_name: name, file } }),
    );
    if (!answer?.file_key) throw new Error('Lark file upload returned no file_key');
    return answer.file_key;
  }

  async download(messageId: string, key: string, type: string, fileName: string): Promise<DownloadedFile> {
    const path = { message_id: messageId, file_key: key };
    const resource = await this.#ask(this.#client.im.messageResource.get({ path, params: { type } }));
    return saveAttachment(resource.getReadableStream(), fileName);
  }

  async getBotName(): Promise<string | undefined> {
    const request = { method: 'GET', url: '/open-apis/bot/v3/info' };
    return (await this.#ask(this.#client.request<{ bot?: { app_name?: string } }>(request))).bot?.app_name;
  }

  async #ask<Answer>(request: Promise<Answer>): Promise<Answer> {
    try {
      return await checked(request);
    } catch (error) {
      if (SECRET_REFUSED.test(messageOf(error))) this.#onSecretRefused(messageOf(error));
      throw error;
    }
  }
}
