/*
 * Describes the state of the sources to the model as one `<sources>` block, followed by a
 * `<source_issue>` block for each switched-on source that needs sign-in or has failed. The block
 * lists active and inactive sources and introduces those that the model hasn't been told of. All
 * of it is derived from the given view; nothing is remembered here, so the caller has to keep
 * `known` up to date, or the same introductions come again.
 */
import { join } from 'node:path';
import { BUILT_IN_MCP_SERVERS } from '../../sources/built-in-servers.ts';
import { sourceNeedsAuthentication } from '../../sources/types.ts';
import { getAuthToolName } from '../managers/source-auth.ts';
import type { AgentSource } from '../managers/source-record.ts';
import { isSessionToolOffered } from '../session-tools/offered.ts';

interface SourceView {
  /** Sources whose servers run. */
  active: ReadonlySet<string>;
  /**
   * When left out, no source counts as connecting, and one without a running server reads `no
   * tools`.
   */
  connecting?: ReadonlySet<string>;
  /** The user switched them on. */
  intended: ReadonlySet<string>;
  /** The model has been told of them. */
  known: ReadonlySet<string>;
  sources: AgentSource[];
}

/** The user can switch the browser off, and the model would then look for a tool that it hasn't got. */
const isReachedByBrowser = ({ config }: AgentSource) =>
  config.type === 'browser' && isSessionToolOffered('browser_tool');
/**
 * Built-in servers never count as having a guide, even if one is loaded, so neither the reading
 * rules nor a guide path appear on their account.
 */
const hasGuide = ({ guide, config }: AgentSource) => Boolean(guide?.raw) && !BUILT_IN_MCP_SERVERS.has(config.slug);

export function formatSourceState(view: SourceView): string {
  // What the user switched on decides, not what runs: a source whose server failed to start still
  // gets its guide reminder and its issue block.
  const intended = view.sources.filter((source) => view.intended.has(source.config.slug));
  const lines = [
    activeLine(view),
    ...inactiveLine(view),
    ...(intended.some(hasGuide)
      ? ["Read each source's guide.md before first tool use — calls are blocked until guide is read."]
      : []),
    ...introductions(view),
  ];
  // Inactive sources are left out, so the model isn't asked to repair what the user has switched
  // off.
  const issues = intended.filter(
    ({ config }) => config.connectionStatus === 'needs_auth' || config.connectionStatus === 'failed',
  );
  return [`<sources>\n${lines.join('\n')}\n</sources>`, ...issues.map(issueBlock)].join('\n\n');
}

/**
 * Names every switched-on source and notes when its tools are lacking. With `b` and `a` intended,
 * `a` active and `b`, an ordinary server, connecting, the line is `Active: a, b (still connecting;
 * its tools join at the next turn)`.
 */
function activeLine({ active, connecting, intended, sources }: SourceView): string {
  // These work through the file tools or the browser tool, so a missing server is no lack and must
  // not be reported as `no tools`.
  const isReachedAnyway = (source: AgentSource) => source.config.type === 'local' || isReachedByBrowser(source);
  const withoutServer = new Set(sources.filter(isReachedAnyway).map(({ config }) => config.slug));
  const lack = (slug: string) =>
    connecting?.has(slug) ? 'still connecting; its tools join at the next turn' : 'no tools';
  // By character code: a locale's order would change the text from machine to machine.
  const items = [...intended]
    .sort()
    .map((slug) => (active.has(slug) || withoutServer.has(slug) ? slug : `${slug} (${lack(slug)})`));
  return `Active: ${items.join(', ') || 'none'}`;
}

/**
 * Gives a list of one line or none, so that spreading it leaves no blank line when everything is
 * switched on.
 */
function inactiveLine({ intended, sources }: SourceView): string[] {
  const items = sources
    .filter(({ config }) => !intended.has(config.slug))
    .map((source) => `${source.config.slug} (${inactiveReason(source)})`);
  return items.length > 0 ? [`Inactive: ${items.join(', ')}`] : [];
}

function inactiveReason(source: AgentSource): string {
  // Checked first: a disabled source reads `disabled` even if it would need signing in too.
  if (source.config.enabled === false) return 'disabled';
  return sourceNeedsAuthentication(source) ? 'needs auth' : 'inactive';
}

/**
 * Goes by `known` alone, so an inactive source is introduced as well. `New:` appears only when the
 * model knows some sources already; at the first telling all are new and the heading would say
 * nothing.
 */
function introductions({ known, sources }: SourceView): string[] {
  const unseen = sources.filter(({ config }) => !known.has(config.slug));
  if (unseen.length === 0) return [];
  const guideRule = [
    '',
    "IMPORTANT: You MUST read a source's guide with the Read tool BEFORE using any of its tools. Tool calls WILL BE REJECTED if the guide has not been read first.",
  ];
  return [
    '',
    ...(known.size > 0 ? ['New:'] : []),
    ...unseen.flatMap(introduce),
    ...(unseen.some(hasGuide) ? guideRule : []),
  ];
}

function introduce(source: AgentSource): string[] {
  const { slug, tagline, provider, type, local } = source.config;
  // Without tagline and provider the line would end in a space after the colon; `trimEnd` takes it
  // off.
  return [
    `- ${slug}: ${tagline || provider || ''}`.trimEnd(),
    ...(type === 'local' && local ? [`  Reached with your file tools, in ${local.path}`] : []),
    ...browserLines(source),
    ...(hasGuide(source) ? [`  Guide: ${join(source.folderPath, 'guide.md')}`] : []),
  ];
}

/**
 * Added only when at least one operation names what its page should show; without that the model
 * has nothing to miss.
 */
const CHANGED_SITE = [
  '  When something expected does not show, the site has changed:',
  '  name the operation and what was missing, and stop there.',
  '  Do not look for a page that seems similar instead;',
  '  that is how a run reports a wrong answer confidently.',
];

/**
 * Tells how to work with a site through the browser. Empty for other kinds of source, and also
 * while the browser tool isn't offered, since these lines would then point to a tool that the
 * model lacks.
 */
function browserLines(source: AgentSource): string[] {
  const site = isReachedByBrowser(source) ? source.config.browser : undefined;
  if (!site) return [];
  // Operations are optional; without them the heading `Knows how to:` is left out, and the rules
  // on signing in and asking first remain.
  const operations = site.operations ?? [];
  return [
    `  Reached with browser_tool; start at ${site.startUrl}`,
    '  The user is already signed in there. Never type a password or a code;',
    '  when the site shows the session signed out, say so and stop.',
    ...(site.signedInMarker ? [`  Signed in when the page shows: ${site.signedInMarker}`] : []),
    ...(operations.length > 0 ? ['  Knows how to:'] : []),
    ...operations.flatMap(({ name, description, expect }) => [
      `    - ${name}: ${description}`,
      ...(expect ? [`      Arrived when the page shows: ${expect}`] : []),
    ]),
    ...(operations.some(({ expect }) => expect) ? CHANGED_SITE : []),
    '  Anything that changes or sends something acts as the user — ask first.',
  ];
}

function issueBlock(source: AgentSource): string {
  const { slug, connectionStatus, connectionError } = source.config;
  const error = connectionError ? `\nError: ${connectionError}` : '';
  // Without a stored error its line is missing, and the guidance follows after the blank line.
  return `<source_issue source="${slug}" status="${connectionStatus}">${error}\n\n${issueGuidance(source)}\n</source_issue>`;
}

/**
 * Picks one piece of advice, the first that applies. An authentication tool comes before the
 * transport, so even a source with the status `failed` is sent to sign in again when it has such a
 * tool.
 */
function issueGuidance(source: AgentSource): string {
  const tool = getAuthToolName(source);
  if (tool) {
    return `This source requires re-authentication. The user may have revoked access or the token expired.\nTo fix: Re-authenticate using ${tool}.`;
  }
  // A stdio server is a process on this machine, so the advice is about its command; what is left
  // is treated as a remote address to check.
  if (source.config.mcp?.transport === 'stdio') {
    return 'This is a local MCP server that is not responding. The server process may need to be restarted.\nTo fix: Check if the server command/path is correct and the process can start.';
  }
  return "This source's server is unreachable. It may be down or the URL may have changed.\nTo fix: Check the server URL and network connectivity. Use WebSearch to verify the endpoint is correct.";
}
