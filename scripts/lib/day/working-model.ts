import type { Responder, ScriptedTurn } from '@velto/test-kit/models/scripted-turn';

type ToolCall = NonNullable<ScriptedTurn['tools']>[number];

const ANSWER = 'I **looked** at the notes and wrote down what I found.\n\n'.repeat(8);

/** The message that makes the model work on a file. It names the source, so the turn waits for its server. */
export const orderFor = (file: string): string => `Work on <<${file}>> with [source:local]`;

function callsFor(file: string, isClaude: boolean): ToolCall[] {
  const own = (name: string) => (isClaude ? name : name.toLowerCase());
  const target = { [isClaude ? 'file_path' : 'path']: file };
  return [
    { name: own('Write'), input: { ...target, content: 'A line of notes\n'.repeat(200) } },
    { name: own('Read'), input: target },
    { name: own('Bash'), input: { command: `wc -l '${file}'` } },
    { name: own('Grep'), input: { pattern: 'notes', path: file } },
    { name: 'mcp__local__env', input: {} },
  ];
}

/** Answers each order with one tool call after another and then a text; anything else with the text alone. */
export function workingModel(backend: 'claude' | 'coding agent'): Responder {
  const made = new Map<string, number>();
  return ({ body }) => {
    const file = [...JSON.stringify(body.messages).matchAll(/Work on <<(.+?)>>/g)].at(-1)?.[1];
    const hasTools = Array.isArray(body.tools) && body.tools.length > 0;
    if (!hasTools) return { text: 'A title' };
    if (!file) return { text: ANSWER };
    const step = made.get(file) ?? 0;
    made.set(file, step + 1);
    const call = callsFor(file, backend === 'claude')[step];
    return call ? { tools: [call] } : { text: ANSWER, pace: 5 };
  };
}
