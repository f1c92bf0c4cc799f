import { parse, stringify, YAMLParseError } from 'yaml';
import { messageOf } from '../utils/message-of.ts';

export type YamlReading = { ok: true; value: unknown } | { ok: false; error: string; line?: number };

export function readYaml(text: string): YamlReading {
  try {
    return { ok: true, value: parse(text.replace(/^\uFEFF/, ''), { logLevel: 'error' }) };
  } catch (error) {
    const line = error instanceof YAMLParseError ? error.linePos?.[0].line : undefined;
    return { ok: false, error: `Invalid YAML: ${messageOf(error)}`, line };
  }
}

export const writeYaml = (value: unknown): string => stringify(value, { lineWidth: 100 });
