import type { PiEndpoint } from '../../backend/types.ts';

/** Such as "eu.anthropic." and "claude-haiku-4-5" of "pi/eu.anthropic.claude-haiku-4-5-20251001-v1:0". */
function partsOf(id: string): [place: string, name: string] | undefined {
  const [, place = '', name = ''] = /^(?:pi\/)?(.*)(claude-.+?)(?:-\d{8}(?:-v\d+:\d+)?)?$/.exec(id) ?? [];
  return name ? [place, name.replaceAll('.', '-')] : undefined;
}

/**
 * One of Anthropic's models by the name that a connection has for it: most other providers refuse the original. Of the
 * names that Bedrock has for each region, only those of the chat's own are served.
 */
export function findClaudeModel(
  id: string,
  offered: NonNullable<PiEndpoint['customModels']>,
  current: string,
): string | undefined {
  const wanted = [partsOf(current)?.[0], partsOf(id)?.[1]].join();
  return offered
    .map((model) => (typeof model === 'string' ? model : model.id))
    .find((other) => partsOf(other)?.join() === wanted);
}
