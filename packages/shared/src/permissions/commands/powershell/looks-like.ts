const VERBS =
  'Get|Set|New|Remove|Add|Clear|Write|Read|Out|ConvertTo|ConvertFrom|Test|Select|Where|ForEach|Sort|Group|Measure|Compare|Format|Export|Import|Start|Stop|Invoke|Enable|Disable|Register|Unregister|Update|Find|Install|Uninstall|Save|Publish|Push|Pop';
const OPERATORS = 'eq|ne|gt|lt|ge|le|like|notlike|match|notmatch|contains|notcontains|in|notin|replace|split|join';

const SIGNS: readonly RegExp[] = [
  new RegExp(String.raw`\b(?:${VERBS})-\w`, 'i'),
  /\$\w+\s*\|/,
  new RegExp(String.raw`\s-(?:${OPERATORS})\s`, 'i'),
  /\b(?:Where|Select|ForEach|Sort|Group|Measure)-Object\b/i,
  /\b(?:gci|gcm|gps|gsv|gjb)\b/i,
];

const CMDLET = new RegExp(`^(?:${VERBS})-[a-z]+$`, 'i');

export const isCmdletName = (name: string): boolean => CMDLET.test(name);

/** "@(" and then anything up to ")": as an expression it would take ages over many of the first. */
function holdsPair(command: string, open: string, close: string): boolean {
  const start = command.indexOf(open);
  return start >= 0 && command.includes(close, start);
}

/** A guess that only chooses who reads the line; "make test-unit" and "ls -lt dir" count too. */
export function looksLikePowerShell(command: string): boolean {
  return SIGNS.some((sign) => sign.test(command)) || holdsPair(command, '@(', ')') || holdsPair(command, '@{', '}');
}

const WRAPPER =
  /^(?:"[^"]*(?:powershell|pwsh)(?:\.exe)?"|(?:powershell|pwsh)(?:\.exe)?)\s+(?:-(?!Command)\w+\s+)*-Command\s+"((?:[^"\\]|\\[^])*)"\s*$/i;

/** The inner command of `powershell -Command "..."`. */
export function unwrapPowerShellCommand(command: string): string | undefined {
  return WRAPPER.exec(command)?.[1]?.replaceAll('\\"', '"') || undefined;
}
