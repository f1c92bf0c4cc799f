import { defuseSkillMentions, withoutForeignCommand } from '@velto/shared/mentions/index';
import { inputSource, ownValue, type InputRef } from '@velto/shared/tasks/refs';

export type Summarize = (text: string) => Promise<string>;

export const skillsPreamble = (slugs: readonly string[] = []): string =>
  slugs.length > 0 ? `Apply these skills: ${slugs.map((slug) => `[skill:${slug}]`).join(' ')}\n` : '';

/** What one agent wrote, for another one. It can't end its element and go on in the user's name. */
export function quoteAnswer(name: string, attribute: string, answer: string): string {
  const text = defuseSkillMentions(answer).replaceAll(new RegExp(`<(?=/\\s*${name}\\b)`, 'gi'), '< ');
  return `<${name} ${attribute}>\n${text}\n</${name}>`;
}

export const failureNotice = (reason: string): string =>
  `Previous attempt failed: ${defuseSkillMentions(reason)}. Address the cause before retrying.`;

/** What an attempt has done before a crash or a stop is done, and nothing else tells the next one of it. */
export const cutOffNotice = (earlierNotice?: string): string =>
  [
    earlierNotice,
    'The last attempt was cut off, and may have done part of the work. See what it has left before you begin, and do not do that again.',
  ]
    .filter(Boolean)
    .join('\n\n');

/** By the names that stand for them in a prompt, as "inputs.topic". */
export async function resolveInputs(
  inputs: Record<string, InputRef> | undefined,
  interpolate: (text: string) => string,
  summarize?: Summarize,
): Promise<Record<string, string>> {
  const resolved: Record<string, string> = {};
  for (const [name, input] of Object.entries(inputs ?? {})) {
    const text = interpolate(inputSource(input));
    const isSummarized = typeof input !== 'string' && input.summarize;
    resolved[`inputs.${name}`] = isSummarized && summarize ? await summarize(text) : text;
  }
  return resolved;
}

/** References and placeholders in one pass: what a step wrote is never read as one of them, nor as a skill. */
export function fillTemplate(
  template: string,
  placeholders: Record<string, string | undefined>,
  interpolate: (text: string) => string,
): string {
  return template.replace(/\$\{([^${}]*)\}/g, (token, name: string) =>
    defuseSkillMentions(ownValue(placeholders, name.trim()) ?? interpolate(token)),
  );
}

/** For a message to an agent. */
export const fillPrompt = (...[prompt, ...values]: Parameters<typeof fillTemplate>): string =>
  withoutForeignCommand(prompt, fillTemplate(prompt, ...values));
