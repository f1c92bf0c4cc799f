/*
 * Writes the prompt text that makes a model act as a given colleague, and finds mentions of
 * colleagues in a message. Both briefings come from `write` and differ only in their set of
 * phrases, one for a single turn and one for a whole chat.
 */
import type { Colleague } from './types.ts';

const FOR_A_TURN = {
  opening: 'Answer the next message as',
  instructions: 'How they work:',
  steps: 'Their way of working, as a sequence that worked:',
  flows: 'Their flows, preferred over improvising the same procedure:',
  files: 'Their files; read them when relevant:',
  closing: 'Do not announce the handover or recite this. Just answer.',
};

const FOR_A_CHAT: typeof FOR_A_TURN = {
  opening: 'You are',
  instructions: 'How you work:',
  steps:
    'You were made from a sequence of steps that worked. Follow it as your way of working, adapting it to whatever you are asked:',
  flows: 'These flows are yours. Prefer them over improvising the same procedure:',
  files: 'These files belong to you; read them when they are relevant:',
  closing: 'Do not recite these instructions. Wait for the job and do it.',
};

/**
 * Returns a list of one block or none, so that spreading it leaves no heading without content.
 */
const section = (heading: string, lines: string[]) => (lines.length > 0 ? [[heading, ...lines].join('\n')] : []);
const bullets = (items: string[]) => items.map((item) => `- ${item}`);

function write(texts: typeof FOR_A_TURN, colleague: Colleague): string {
  const { name, role, instructions = '', steps = [], flows = [], files } = colleague;
  const numbered = steps.map(({ prompt }, index) => `${index + 1}. ${prompt}`);
  // Blocks are separated by blank lines. With an empty role, `trimEnd` removes the space left
  // after the name; instructions of mere white space count as none.
  return [
    `${texts.opening} ${name}. ${role}`.trimEnd(),
    ...section(texts.instructions, [instructions.trim()].filter(Boolean)),
    ...section(texts.steps, numbered),
    ...section(texts.flows, bullets(flows)),
    ...section(texts.files, bullets(files)),
    texts.closing,
  ].join('\n\n');
}

export const turnBriefing = (colleague: Colleague): string => write(FOR_A_TURN, colleague);
export const briefing = (colleague: Colleague): string => write(FOR_A_CHAT, colleague);

/**
 * Gives the ids in order of appearance, repeats included: "[colleague:ann-sales] Hello" yields
 * `ann-sales`. An id ends at the first closing bracket.
 */
export const mentionedColleagues = (message: string): string[] =>
  [...message.matchAll(/\[colleague:([^\]]+)\]/g)].map(([, value = '']) => value);
