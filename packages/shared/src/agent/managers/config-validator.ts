/*
 * Checks configuration text by its file extension and tells which paths are configuration files of
 * the application. JSON is really parsed, while TOML and YAML are only scanned line by line, so a
 * valid result for those two doesn't prove that the text parses. Text of an unknown format counts
 * as valid. Bad text is reported in the result rather than thrown, and formatErrors turns such a
 * result into readable lines.
 */
import { normalizePath } from '../../utils/paths.ts';

interface ConfigTextResult {
  valid: boolean;
  errors?: string[];
  warnings?: string[];
}

type ConfigTextFormat = 'json' | 'toml' | 'yaml';

const FORMATS: readonly [RegExp, ConfigTextFormat][] = [
  [/\.jsonc?$/i, 'json'],
  [/\.toml$/i, 'toml'],
  [/\.ya?ml$/i, 'yaml'],
];

/**
 * Anchored at the end only, so the folder that holds .velto may be anywhere. Each [^/]+ stands for
 * exactly one path segment. The patterns are in lower case with forward slashes, the form that
 * comparable produces on Windows.
 */
const VELTO_AGENT_CONFIG_PATTERNS: readonly RegExp[] = [
  /\.velto\/config\.json$/,
  /\.velto\/preferences\.json$/,
  /\.velto\/workspaces\/[^/]+\/sources\/[^/]+\/config\.json$/,
  /\.velto\/workspaces\/[^/]+\/permissions\.json$/,
  /\.velto\/permissions\/[^/]+\.json$/,
  /\.velto\/workspaces\/[^/]+\/theme\.json$/,
  /\.velto\/workspaces\/[^/]+\/statuses\/config\.json$/,
  /\.velto\/workspaces\/[^/]+\/labels\.json$/,
  /\.velto\/tool-icons\/tool-icons\.json$/,
];

const comparable = (path: string) => {
  const normalized = normalizePath(path).replaceAll('\\', '/');
  return process.platform === 'win32' ? normalized.toLowerCase() : normalized;
};

/** Every line that says something, with its number. */
const linesOf = (content: string) =>
  content.split('\n').flatMap((raw, index) => {
    const line = raw.trim();
    // The number is taken before blank and # lines drop out, so it still fits the full text. The
    // untrimmed raw line is kept for the YAML checks, which look at indentation.
    return line && !line.startsWith('#') ? [{ raw, line, number: index + 1 }] : [];
  });

const withWarnings = (valid: boolean, warnings: string[]): ConfigTextResult =>
  warnings.length > 0 ? { valid, warnings } : { valid };

/** Looks at the format of configuration text, not at what it configures. */
export class ConfigValidator {
  getConfigType(path: string): ConfigTextFormat | null {
    const normalized = comparable(path);
    return FORMATS.find(([pattern]) => pattern.test(normalized))?.[1] ?? null;
  }

  isVeltoAgentConfig(path: string): boolean {
    const normalized = comparable(path);
    return VELTO_AGENT_CONFIG_PATTERNS.some((pattern) => pattern.test(normalized));
  }

  validateContent(path: string, content: string): ConfigTextResult {
    switch (this.getConfigType(path)) {
      case 'json':
        return this.validateJson(content);
      case 'toml':
        return this.validateToml(content);
      case 'yaml':
        return this.validateYaml(content);
      default:
        return { valid: true };
    }
  }

  validateJson(content: string): ConfigTextResult {
    try {
      JSON.parse(content);
      return { valid: true };
    } catch (error) {
      const message = (error as Error).message || 'Unknown JSON parse error';
      // Newer engines say the line themselves.
      const position = /position (\d+)(?!\d| \(line)/i.exec(message)?.[1];
      if (position === undefined) return { valid: false, errors: [message] };
      const { line, column } = this.getLineColumn(content, Number(position));
      return { valid: false, errors: [`${message} (line ${line}, column ${column})`] };
    }
  }

  validateToml(content: string): ConfigTextResult {
    const warnings = linesOf(content).flatMap(({ line, number }) => {
      if (line.startsWith('[')) {
        return /^\[+[^\]]+\]+$/.test(line) ? [] : [`Line ${number}: Possibly malformed section header: ${line}`];
      }
      // A line that starts with ] closes an array begun further up, so it needs no '='.
      return line.startsWith(']') || line.includes('=')
        ? []
        : [`Line ${number}: Missing '=' in key-value pair: ${line}`];
    });
    // Any finding makes TOML invalid, whereas YAML findings leave the text valid.
    return withWarnings(warnings.length === 0, warnings);
  }

  validateYaml(content: string): ConfigTextResult {
    const all = content.split('\n');
    const warnings = linesOf(content).flatMap(({ raw, line, number }) => {
      // The number counts from 1 and the array from 0, so this index gives the following line, or
      // undefined after the last one.
      const next = all[number];
      // Reported only if the very next line has text and starts at the left margin. A blank line
      // or the end of the text after the key raises nothing.
      const isAlone =
        line.endsWith(':') && !raw.includes(': ') && Boolean(next?.trim()) && !/^[ \t]/.test(next as string);
      return [
        ...(raw.startsWith('\t') ? [`Line ${number}: Uses tab indentation (YAML prefers spaces)`] : []),
        ...(isAlone ? [`Line ${number}: Mapping key '${line}' has no nested content`] : []),
      ];
    });
    return withWarnings(true, warnings);
  }

  getLineColumn(content: string, position: number): { line: number; column: number } {
    const lines = content.slice(0, position).split('\n');
    return { line: lines.length, column: (lines.at(-1)?.length ?? 0) + 1 };
  }

  formatErrors({ valid, errors = [], warnings = [] }: ConfigTextResult, path?: string): string {
    // A result without findings gives an empty string even when a path is passed, so callers can
    // test the text itself.
    if (valid && warnings.length === 0) return '';
    const list = (title: string, items: string[]) =>
      items.length > 0 ? [title, ...items.map((item) => `  - ${item}`)] : [];
    return [
      ...(path ? [`Validation issues in ${path}:`] : []),
      ...list('Errors:', errors),
      ...list('Warnings:', warnings),
    ].join('\n');
  }
}
