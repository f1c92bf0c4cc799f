import type { RecordedRequest, Responder, ScriptedTurn } from './scripted-turn.ts';

interface Block {
  type?: string;
  text?: string;
  content?: unknown;
  is_error?: boolean;
}

const ANSWER = `Here is a short tour of what an answer can hold.

## A list and some code

1. Ask me to **write a file**: I use a tool and you are asked first.
2. Ask me to **list files**: I run a command.

\`\`\`ts
export function greet(name: string): string {
  return \`Hello, \${name}\`;
}
\`\`\`

| Mode | What happens |
| --- | --- |
| Explore | I only read |
| Ask to Edit | You decide about every change |
| Execute | I work on my own |

Inline math such as $e^{i\\pi} + 1 = 0$ works as well.`;

/** What came since the model spoke last; the agent may add messages of its own behind the user's. */
function lastBlocks(request: RecordedRequest): Block[] {
  const messages = (request.body.messages ?? []) as { role: string; content: string | Block[] }[];
  const answered = messages.findLastIndex((message) => message.role === 'assistant');
  return messages
    .slice(answered + 1)
    .filter((message) => message.role === 'user')
    .flatMap(({ content }) => (typeof content === 'string' ? [{ type: 'text', text: content }] : content));
}

/** The application puts its own notes in tags around the user's words. */
const withoutContext = (text: string) => text.replace(/<([\w-]+)[^>]*>[\s\S]*?<\/\1>/g, '');

function afterTool(result: Block): ScriptedTurn {
  if (result.is_error) return { text: 'That did not happen, so I left everything as it was.', pace: 15 };
  return { text: 'Done. Tell me if you want anything changed.', pace: 15 };
}

/** Plays a small assistant without any model: it talks, writes a file and runs a command when asked. */
export const demoResponder: Responder = (request) => {
  const blocks = lastBlocks(request);
  const result = blocks.find((block) => block.type === 'tool_result');
  if (result) return afterTool(result);
  const asked = blocks
    .map((block) => withoutContext(block.text ?? ''))
    .join('\n')
    .toLowerCase();
  if (!request.body.tools || !(request.body.tools as unknown[]).length) return { text: 'A first conversation' };
  if (/\b(write|create|edit)\b/.test(asked)) {
    const input = { file_path: 'notes.md', content: '# Notes\n\nWritten while trying out Velto.\n' };
    return { text: 'I will write a short note.', tools: [{ name: 'Write', input }], pace: 15 };
  }
  if (/\b(list|run|show)\b/.test(asked)) {
    const input = { command: 'ls -la', description: 'List the files of the working folder' };
    return { text: 'Let me look.', tools: [{ name: 'Bash', input }], pace: 15 };
  }
  return { text: ANSWER, pace: 12, pieceSize: 8 };
};
