/*
 * Describes, per namespace, which workspace files the agent command line owns, which of its
 * actions only read, and which files shell commands must keep away from. One policy table is the
 * source for everything else: flat lists of scopes with their namespace, the same scopes without
 * it, and regular expressions for the reading commands. The lists are computed once when the
 * module loads, the patterns on each call. A namespace added to the table therefore reaches all of
 * them without further edits.
 */
import type { PermissionPattern } from './permissions-schema.ts';

export type CliNamespace = 'label' | 'source' | 'skill' | 'automation' | 'permission' | 'theme';

/** One namespace of the command line with which agents change a workspace's configuration. */
export interface CliDomainPolicy {
  namespace: CliNamespace;
  helpCommand: string;
  /** The files that the namespace owns, relative to the workspace. "*" stays within a segment, "/**" ends a scope. */
  workspacePathScopes: readonly string[];
  /**
   * Joined into a regular expression without escaping, so a name must hold no characters with a
   * special meaning there.
   */
  readActions: readonly string[];
  quickExamples: readonly string[];
  /** The files that a shell command must not name. */
  bashGuardPaths?: readonly string[];
}

/**
 * Keeps the namespace beside its scope, so that a matched path can be traced back to the policy
 * that owns it.
 */
interface CliScopeEntry {
  namespace: CliNamespace;
  scope: string;
}

/**
 * Serves as both owned scopes and shell guard of its namespace, as do the two lists below, so an
 * edit changes both at once.
 */
const AUTOMATION_FILES = ['automations.json', 'automations-history.jsonl'];
const PERMISSION_FILES = ['permissions.json', 'sources/*/permissions.json'];
const THEME_FILES = ['config.json', 'theme.json', 'themes/*.json'];

/**
 * The record type demands an entry for each namespace, and the order of the keys becomes the order
 * of the lists and patterns below. 'source' and 'skill' set no `bashGuardPaths` and so are missing
 * from the guard lists.
 */
export const CLI_DOMAIN_POLICIES: Readonly<Record<CliNamespace, CliDomainPolicy>> = {
  label: {
    namespace: 'label',
    helpCommand: 'velto-agent label --help',
    workspacePathScopes: ['labels/**'],
    readActions: ['list', 'get', 'auto-rule-list', 'auto-rule-validate'],
    quickExamples: [
      'velto-agent label list',
      'velto-agent label create --name "Bug" --color "accent"',
      `velto-agent label update bug --json '{"name":"Bug Report"}'`,
    ],
    bashGuardPaths: ['labels/**'],
  },
  source: {
    namespace: 'source',
    helpCommand: 'velto-agent source --help',
    workspacePathScopes: ['sources/**'],
    readActions: ['list', 'get', 'validate', 'test', 'auth-help'],
    quickExamples: [
      'velto-agent source list',
      'velto-agent source get <slug>',
      'velto-agent source update <slug> --json "{...}"',
      'velto-agent source validate <slug>',
    ],
  },
  skill: {
    namespace: 'skill',
    helpCommand: 'velto-agent skill --help',
    workspacePathScopes: ['skills/**'],
    readActions: ['list', 'get', 'validate', 'where'],
    quickExamples: [
      'velto-agent skill list',
      'velto-agent skill get <slug>',
      'velto-agent skill update <slug> --json "{...}"',
      'velto-agent skill validate <slug>',
    ],
  },
  automation: {
    namespace: 'automation',
    helpCommand: 'velto-agent automation --help',
    workspacePathScopes: AUTOMATION_FILES,
    readActions: ['list', 'get', 'validate', 'history', 'last-executed', 'test', 'lint'],
    quickExamples: [
      'velto-agent automation list',
      'velto-agent automation create --event UserPromptSubmit --prompt "Summarize this prompt"',
      'velto-agent automation update <id> --json "{"enabled":false}"',
      'velto-agent automation history <id> --limit 20',
      'velto-agent automation validate',
    ],
    bashGuardPaths: AUTOMATION_FILES,
  },
  permission: {
    namespace: 'permission',
    helpCommand: 'velto-agent permission --help',
    workspacePathScopes: PERMISSION_FILES,
    readActions: ['list', 'get', 'validate'],
    quickExamples: [
      'velto-agent permission list',
      'velto-agent permission get --source linear',
      'velto-agent permission add-mcp-pattern "list" --comment "All list ops" --source linear',
      'velto-agent permission validate',
    ],
    bashGuardPaths: PERMISSION_FILES,
  },
  theme: {
    namespace: 'theme',
    helpCommand: 'velto-agent theme --help',
    workspacePathScopes: THEME_FILES,
    readActions: ['get', 'validate', 'list-presets', 'get-preset'],
    quickExamples: [
      'velto-agent theme get',
      'velto-agent theme list-presets',
      'velto-agent theme set-color-theme nord',
      'velto-agent theme set-workspace-color-theme default',
      'velto-agent theme set-override --json "{"accent":"#3b82f6"}"',
    ],
    bashGuardPaths: THEME_FILES,
  },
};

const policies = Object.values(CLI_DOMAIN_POLICIES);
const entries = (scopes: (policy: CliDomainPolicy) => readonly string[]): readonly CliScopeEntry[] =>
  policies.flatMap((policy) => scopes(policy).map((scope) => ({ namespace: policy.namespace, scope })));
/**
 * The set removes a scope that several namespaces might list and keeps the order of first
 * appearance.
 */
const scopesOf = (list: readonly CliScopeEntry[]): readonly string[] => [...new Set(list.map(({ scope }) => scope))];

export const VELTO_AGENTS_CLI_WORKSPACE_SCOPE_ENTRIES = entries((policy) => policy.workspacePathScopes);
/**
 * A policy without guard paths adds nothing, which leaves 8 entries here against 10 in the
 * workspace list.
 */
export const VELTO_AGENTS_CLI_BASH_GUARD_SCOPE_ENTRIES = entries((policy) => policy.bashGuardPaths ?? []);
export const VELTO_AGENTS_CLI_OWNED_WORKSPACE_PATH_SCOPES = scopesOf(VELTO_AGENTS_CLI_WORKSPACE_SCOPE_ENTRIES);
export const VELTO_AGENTS_CLI_OWNED_BASH_GUARD_PATH_SCOPES = scopesOf(VELTO_AGENTS_CLI_BASH_GUARD_SCOPE_ENTRIES);

/**
 * Takes any string, such as a word from a command line. Searching the values instead of indexing
 * the table means that a name like "constructor" gives undefined and not an inherited member.
 */
export function getCliDomainPolicy(namespace: string): CliDomainPolicy | undefined {
  return policies.find((policy) => policy.namespace === namespace);
}

/** The tool's own reading commands, in the form of a permissions file. */
export function getVeltoAgentReadOnlyBashPatterns(): Exclude<PermissionPattern, string>[] {
  // Becomes `label|source|skill|automation|permission|theme` for the help patterns. Those end in
  // `$` or demand a flag, so `velto-agent label` matches as a request for help, while `velto-agent
  // label create` matches none of them and has to be found among the read actions, where it is not
  // listed.
  const namespaces = policies.map(({ namespace }) => namespace).join('|');
  return [
    ...policies.map(({ namespace, readActions }) => ({
      pattern: String.raw`^velto-agent\s+${namespace}\s+(${readActions.join('|')})\b`,
      comment: `velto-agent ${namespace} read-only operations`,
    })),
    { pattern: String.raw`^velto-agent\s*$`, comment: 'velto-agent bare invocation (prints help)' },
    { pattern: String.raw`^velto-agent\s+(${namespaces})\s*$`, comment: 'velto-agent entity help' },
    { pattern: String.raw`^velto-agent\s+(${namespaces})\s+--help\b`, comment: 'velto-agent entity help flags' },
    { pattern: String.raw`^velto-agent\s+--(help|version|discover)\b`, comment: 'velto-agent global flags' },
  ];
}
