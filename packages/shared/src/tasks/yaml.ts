import { lazyModule } from '../utils/lazy-module.ts';
import { messageOf } from '../utils/message-of.ts';

// Every window asks for runs as it opens, and most workspaces have no task or flow that would have to be read.
const loadYaml = lazyModule<typeof import('yaml')>('yaml');

type YamlReading = { ok: true; value: unknown } | { ok: false; error: string; line?: number };

export function readYaml(text: string): YamlReading {
  const { parse, YAMLParseError } = loadYaml();
  try {
    const value = parse(text.replace(/^\uFEFF/, ''), { logLevel: 'error' });
    return containsItself(value) ? { ok: false, error: 'Invalid YAML: a value contains itself' } : { ok: true, value };
  } catch (error) {
    const line = error instanceof YAMLParseError ? error.linePos?.[0].line : undefined;
    return { ok: false, error: `Invalid YAML: ${messageOf(error)}`, line };
  }
}

/** An anchor can be used inside its own value. What has no end can be neither checked nor sent. */
function containsItself(value: unknown, around: readonly unknown[] = []): boolean {
  if (typeof value !== 'object' || value === null) return false;
  if (around.includes(value)) return true;
  const inside = [...around, value];
  return Object.values(value).some((part) => containsItself(part, inside));
}

export const writeYaml = (value: unknown): string => loadYaml().stringify(value, { lineWidth: 100 });
