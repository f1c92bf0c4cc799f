/*
 * Describes MCP connectors for trying out: what to install, how to start each one and, where
 * possible, a call with a word to look for in its answer. Nothing is started or installed here;
 * `localConnectors` only builds commands from paths, so the packages must already be in `folder`.
 */
import { join } from 'node:path';
import type { McpSourceConfig } from '@velto/shared/sources/types';

export interface Connector {
  mcp: McpSourceConfig;
  /** Where the same tools are listed without a sign-in. */
  openUrl?: string;
  /** A call that needs nothing from outside, and a word of its answer. */
  call?: { tool: string; input: Record<string, unknown>; answer: string };
}

export const NPM_PACKAGES = [
  '@modelcontextprotocol/server-everything',
  '@modelcontextprotocol/server-filesystem',
  '@modelcontextprotocol/server-memory',
  '@modelcontextprotocol/server-sequential-thinking',
  '@modelcontextprotocol/server-github',
  '@notionhq/notion-mcp-server',
  '@playwright/mcp',
];

export const PYTHON_PACKAGES = ['mcp'];

/**
 * A nested object as input: the expected "Legs below herons" needs both the title and this inner
 * `id` to arrive intact.
 */
const PARENT = { kind: 'page', id: 'herons' };
const THOUGHT = { thought: 'Herons wade.', nextThoughtNeeded: false, thoughtNumber: 1, totalThoughts: 1 };

/** Connectors that people really use, as they are installed in `folder`. */
export function localConnectors(folder: string, browser: string): Record<string, Connector> {
  // Programs are found relative to `folder`, never through PATH; without `env` the field stays
  // undefined.
  const start = (program: string, args: string[] = [], env?: Record<string, string>) => {
    return { transport: 'stdio' as const, command: join(folder, program), args, env };
  };
  const npm = (name: string, ...rest: [string[]?, Record<string, string>?]) =>
    start(`node_modules/.bin/${name}`, ...rest);
  // Keeps the stored graph inside `folder`, so it goes when the folder is removed.
  const memory = { MEMORY_FILE_PATH: join(folder, 'memory.json') };
  // A page within its own URL needs no network, and its title is the word that the answer must
  // contain.
  const page = 'data:text/html,<title>Herons</title>';
  return {
    everything: {
      mcp: npm('mcp-server-everything'),
      call: { tool: 'echo', input: { message: 'herons' }, answer: 'herons' },
    },
    filesystem: {
      mcp: npm('mcp-server-filesystem', [folder]),
      call: { tool: 'list_allowed_directories', input: {}, answer: folder },
    },
    memory: {
      mcp: npm('mcp-server-memory', [], memory),
      call: {
        tool: 'read_graph',
        input: {},
        answer: 'entities',
      },
    },
    thinking: {
      mcp: npm('mcp-server-sequential-thinking'),
      call: { tool: 'sequentialthinking', input: THOUGHT, answer: 'thoughtHistoryLength' },
    },
    github: { mcp: npm('mcp-server-github') },
    notion: { mcp: npm('notion-mcp-server', [], { NOTION_TOKEN: 'ntn_none' }) },
    playwright: {
      mcp: npm('playwright-mcp', ['--headless', '--isolated', '--no-sandbox', '--executable-path', browser]),
      call: { tool: 'browser_navigate', input: { url: page }, answer: 'Herons' },
    },
    python: {
      mcp: start('python/bin/python', [join(import.meta.dirname, 'notes.py')]),
      call: { tool: 'write', input: { note: { title: 'Legs', parent: PARENT } }, answer: 'Legs below herons' },
    },
  };
}
