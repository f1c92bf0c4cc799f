import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { ScriptedTurn } from '@velto/test-kit/models/scripted-turn';
import type { TestHome } from '@velto/test-kit/test-home';

/** An agent's call of the browser tool. "<Name>" stands for the ref that the newest snapshot gave that element. */
export const browse =
  (command: string) =>
  (conversation: string): ScriptedTurn => {
    const refOf = (name: string) =>
      [...conversation.matchAll(new RegExp(`(@e\\d+) \\[\\w+\\] \\\\"${name}`, 'g'))].at(-1)?.[1];
    const input = { command: command.replaceAll(/<(\w+)>/g, (_, name: string) => refOf(name) ?? name) };
    return { tools: [{ name: 'mcp__session__browser_tool', input }] };
  };

/** The tool is blocked until the agent has done this. */
export function readBrowserGuide(home: TestHome, protocol: 'anthropic' | 'openai' = 'anthropic'): ScriptedTurn {
  const path = join(home.configDir, 'docs', 'browser-tools.md');
  return {
    tools: [protocol === 'openai' ? { name: 'read', input: { path } } : { name: 'Read', input: { file_path: path } }],
  };
}

export function writeReceipt(home: TestHome): string {
  const path = join(home.path, 'receipt.txt');
  writeFileSync(path, 'Paid');
  return path;
}

/** Through the test site; it ends in the popup. */
export const tourOf = (siteUrl: string) =>
  [
    `navigate ${siteUrl}`,
    'snapshot',
    'fill <Name> Ada; select <Size> Large; click <Framed>',
    'click <Inner>',
    'click <List>',
    'downloads wait 60000; screenshot',
  ].map(browse);
