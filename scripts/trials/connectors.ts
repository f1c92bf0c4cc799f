/*
 * Tries MCP connectors end to end with a chat server and a fake model, first over the Anthropic
 * protocol, then over OpenAI's. Local connectors are installed into a temporary folder, and remote
 * ones are started as servers. For each protocol they are written as sources, signed in to where
 * needed and enabled in one conversation. The tools in the model's latest request are then
 * compared with what each connector lists directly, and a sample tool is called where one is
 * given. Since the latest request is what counts, questions are asked one after another.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import type { Tool } from '@modelcontextprotocol/sdk/types.js';
import { VeltoMcpClient } from '@velto/shared/mcp/client';
import { buildProxyToolName } from '@velto/shared/mcp/types';
import { RPC_CHANNELS as C } from '@velto/shared/protocol/channels';
import { isTurn, startChatServer, type ChatServer } from '../lib/chat-server.ts';
import { startExample, startStreamServer, type RemoteServer } from '../lib/connectors/remote.ts';
import { localConnectors, NPM_PACKAGES, PYTHON_PACKAGES, type Connector } from '../lib/connectors/table.ts';
import { settle } from '../lib/settle.ts';

type Schema = Record<string, unknown>;

/** The fake model tells by its number which question it answers. */
let questions = 0;

/** Connectors as they come from their registries, with both kinds of agents: each tool whole in the model's request. */
export default async function run(): Promise<string[]> {
  const folder = mkdtempSync(join(tmpdir(), 'connectors-'));
  const remote: RemoteServer[] = [];
  try {
    install(folder);
    const everything = join(folder, 'node_modules/@modelcontextprotocol/server-everything/dist/index.js');
    // The order matters, as remoteConnectors takes the servers by position. Each is kept as soon
    // as it has started, so if a later one fails, the earlier ones are still stopped.
    for (const start of [
      () => startStreamServer(everything),
      () => startExample(),
      () => startExample('--oauth'),
      () => startExample('--oauth', '--oauth-strict'),
    ]) {
      remote.push(await start());
    }
    const connectors = { ...localConnectors(folder, process.env.VELTO_BROWSER!), ...remoteConnectors(remote) };
    const lines: string[] = [];
    for (const protocol of ['anthropic', 'openai'] as const) lines.push(...(await tryAll(protocol, connectors)));
    return lines;
  } finally {
    // Servers stop before the folder goes, since one of them runs from a file in it.
    for (const server of remote) server[Symbol.dispose]();
    rmSync(folder, { recursive: true, force: true });
  }
}

function install(folder: string): void {
  const run = (command: string, ...args: string[]) => execFileSync(command, args, { cwd: folder, stdio: 'pipe' });
  // With a package.json here, npm installs into this folder instead of looking for a project
  // further up.
  writeFileSync(join(folder, 'package.json'), '{}');
  run('npm', 'install', '--no-audit', '--no-fund', ...NPM_PACKAGES);
  run('python3', '-m', 'venv', 'python');
  run('python/bin/pip', 'install', '-qq', '--retries', '1', ...PYTHON_PACKAGES);
}

function remoteConnectors([older, open, lenient, strict]: RemoteServer[]): Record<string, Connector> {
  const echo = { tool: 'echo', input: { message: 'herons' }, answer: 'herons' };
  const greet = { tool: 'greet', input: { name: 'heron' }, answer: 'Hello, heron' };
  // The server without sign-in lists the tools to compare with, so only the agent's way to the
  // other two goes through OAuth.
  const openUrl = `${open!.origin}/mcp`;
  return {
    older: { mcp: { transport: 'sse', url: `${older!.origin}/sse`, authType: 'none' }, call: echo },
    lenient: { mcp: { transport: 'http', url: `${lenient!.origin}/mcp`, authType: 'oauth' }, openUrl, call: greet },
    strict: { mcp: { transport: 'http', url: `${strict!.origin}/mcp`, authType: 'oauth' }, openUrl, call: greet },
  };
}

async function tryAll(protocol: 'anthropic' | 'openai', connectors: Record<string, Connector>): Promise<string[]> {
  const chat = await startChatServer(protocol);
  try {
    for (const [slug, { mcp }] of Object.entries(connectors)) {
      addSource(chat, slug, mcp);
      if (mcp.authType === 'oauth') await signIn(chat, slug);
    }
    const enabledSourceSlugs = Object.keys(connectors);
    const { id } = await chat.create({ name: 'Named', permissionMode: 'allow-all', enabledSourceSlugs });
    // Offered tools show only in a request to the model, so each try asks a new question, until
    // every connector has at least one tool in the latest request.
    await settle(async () => {
      await chat.ask(id, ++questions);
      const missing = enabledSourceSlugs.filter(
        (slug) => !offered(chat).some(({ name }) => name.includes(`__${slug}__`)),
      );
      return missing.length > 0 && `Never offered: ${missing.join(', ')}`;
    });
    const lines: string[] = [];
    for (const [slug, connector] of Object.entries(connectors)) {
      lines.push(`${protocol}, ${slug}: ${await judge(chat, id, slug, connector)}`);
    }
    return lines;
  } finally {
    await chat.close();
  }
}

function addSource({ workspaceRoot }: ChatServer, slug: string, mcp: Connector['mcp']): void {
  const folder = join(workspaceRoot, 'sources', slug);
  mkdirSync(folder, { recursive: true });
  const config = { id: slug, slug, name: slug, provider: slug, enabled: true, type: 'mcp', mcp };
  writeFileSync(join(folder, 'config.json'), JSON.stringify(config));
}

async function signIn({ window }: ChatServer, sourceSlug: string): Promise<void> {
  const callbackUrl = 'http://127.0.0.1:1/callback';
  const flow = await window.invoke<Record<string, string>>(C.oauth.START, { sourceSlug, callbackUrl });
  // Stands in for the user's browser: the redirect to the callback is not followed, and the code
  // is read from its Location header. So nothing has to listen at the callback.
  const { headers } = await fetch(flow.authUrl!, { redirect: 'manual' });
  const code = new URL(headers.get('location')!).searchParams.get('code');
  const result = await window.invoke<{ success: boolean; error?: string }>(C.oauth.COMPLETE, {
    flowId: flow.flowId,
    state: flow.state,
    code,
  });
  if (!result.success) throw new Error(`Signing in to ${sourceSlug} failed: ${result.error}`);
}

interface Offered {
  name: string;
  description?: string;
  schema: Schema;
}

/** The tools in the last request of a conversation, whichever way its protocol writes them. */
function offered({ model }: ChatServer): Offered[] {
  // Requests that are not turns are passed over. Without any turn the list is empty, which tryAll
  // takes as nothing offered yet.
  const tools = (model.requests.findLast(isTurn)?.body.tools ?? []) as Schema[];
  return tools.map((tool) => {
    // A tool is either nested under function, with its schema as parameters, or flat, with its
    // schema as input_schema. Both end up in the same shape, so the comparison need not know the
    // protocol.
    const { name, description, ...rest } = (tool.function ?? tool) as Schema;
    return { name, description, schema: rest.input_schema ?? rest.parameters } as Offered;
  });
}

/**
 * Asks the connector itself, without the agent between, which gives the standard that the model's
 * tools are judged by.
 */
async function listTools({ mcp, openUrl }: Connector) {
  const { command = '', args, env } = mcp;
  const url = openUrl ?? mcp.url;
  const client = new VeltoMcpClient(url ? { transport: 'http', url } : { transport: 'stdio', command, args, env });
  try {
    return await client.listTools();
  } finally {
    await client.close();
  }
}

/**
 * Without what says nothing of the arguments, and without the fields that our agents add to describe each step, for
 * which a tool has to allow others than its own.
 */
function ownPart({ $schema: _dialect, additionalProperties, ...schema }: Schema): Schema {
  // Names with a leading underscore count as added: of the fields message and _note only message
  // stays, in the properties and in the required list.
  const isOwn = (name: string) => !name.startsWith('_');
  const properties = Object.fromEntries(Object.entries(schema.properties ?? {}).filter(([name]) => isOwn(name)));
  const required = ((schema.required ?? []) as string[]).filter(isOwn);
  // False and absent both become undefined and so compare as equal, while true or a schema stays
  // and has to match.
  return { ...schema, properties, required, additionalProperties: additionalProperties || undefined };
}

/**
 * Gives one line for each tool whose schema or description differs. A tool that did not reach the
 * model is reported as undefined.
 */
function judgeSchemas(chat: ChatServer, slug: string, listed: Tool[]): string[] {
  const atModel = new Map(offered(chat).map((tool) => [tool.name, tool]));
  return listed.flatMap(({ name, description, inputSchema }) => {
    const found = atModel.get(buildProxyToolName(slug, name));
    const isWhole = found && isDeepStrictEqual(ownPart(found.schema), ownPart(inputSchema));
    if (isWhole && found.description === description) return [];
    return `${name} reaches the model as ${JSON.stringify(found)} instead of ${JSON.stringify(inputSchema)}`;
  });
}

async function judge(chat: ChatServer, sessionId: string, slug: string, connector: Connector): Promise<string> {
  const listed = await listTools(connector);
  // Comes before callTool, whose question would make a newer request the last one.
  const faults = judgeSchemas(chat, slug, listed);
  const { tool, input, answer } = connector.call ?? {};
  if (tool) {
    const result = await callTool(chat, sessionId, buildProxyToolName(slug, tool), input);
    if (!result.includes(answer!)) faults.push(`${tool} answered ${result}`);
  }
  // Schema faults and a wrong answer are reported together. The throw passes through tryAll, so
  // later connectors are not tried.
  assert(faults.length === 0, `${slug}:\n${faults.join('\n')}`);
  return `${listed.length} tools whole${tool ? `, ${tool} answers` : ''}`;
}

/** As the agent sees it: its answer is the last that a tool gave. */
async function callTool(chat: ChatServer, sessionId: string, name: string, input = {}): Promise<string> {
  // The tool call has to be scripted before the question that makes the model answer with it.
  chat.model.script({ tools: [{ name, input }] });
  await chat.ask(sessionId, ++questions);
  const { messages } = await chat.load(sessionId);
  // If no message holds a tool result, judge reports that the tool answered "nothing".
  return messages.findLast(({ toolResult }) => toolResult !== undefined)?.toolResult ?? 'nothing';
}
