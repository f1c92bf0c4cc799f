/*
 * Lists the tools that run in the host and carries out the calls to them. A list of definitions
 * goes out with session tools under a prefix and source tools as the pool names them; a call comes
 * back by such a name and goes to a session tool's handler, to a function of the backend or to the
 * pool. List and call share one choice of offered session tools, so one that isn't offered can't
 * be called either. Between calls the object keeps the last source tools and the context for
 * handlers.
 */
import { getToolDefsAsJsonSchema, SESSION_BACKEND_TOOL_NAMES } from '@velto/session-tools-core/tool-defs';
import type { SessionToolDef } from '@velto/session-tools-core/tool-table';
import type { SessionToolContext } from '@velto/session-tools-core/types';
import { z } from 'zod';
import { splitProxyToolName } from '../../../mcp/types.ts';
import { untilWritten } from '../../../utils/disk/awaited-writes.ts';
import { messageOf } from '../../../utils/message-of.ts';
import type { BackendConfig } from '../../backend/types.ts';
import type { PrerequisiteManager } from '../../managers/prerequisite-manager.ts';
import { createSessionToolContext } from '../../session-tools/index.ts';
import { getOfferedSessionTools } from '../../session-tools/offered.ts';
import { SESSION_TOOL_PREFIX, type ProxyToolDef, type ProxyToolResult, type ToolInput } from '../protocol.ts';

/** A session tool without a handler in the registry, which each backend runs itself. */
type BackendTool = (args: ToolInput) => Promise<string | ProxyToolResult>;

interface HostToolsOptions {
  config: BackendConfig;
  sessionId: string;
  prerequisites: PrerequisiteManager;
  isSignedOut: (slug: string) => boolean;
  /**
   * The type lets functions be absent, so whether they are there is checked at run time, before
   * session tools are listed or looked up.
   */
  backendTools: Partial<Record<string, BackendTool>>;
}

const failure = (content: string): ProxyToolResult => ({ content, isError: true });

/** A prompt would name a tool that the agent doesn't get. */
function assertBackendSessionToolParity(backendTools: HostToolsOptions['backendTools']) {
  // All the missing names are gathered, so one error tells the whole gap. A function without a
  // matching name is no error.
  const missing = [...SESSION_BACKEND_TOOL_NAMES].filter((name) => !backendTools[name]);
  if (missing.length === 0) return;
  throw new Error(`PiAgent missing backend session tool implementations: ${missing.join(', ')}`);
}

/** The tools that live in the host: those of the session and those of its sources. */
export class HostTools {
  readonly #options: HostToolsOptions;
  /**
   * Made at the first call to a tool with a handler and then used for the later ones.
   */
  #context: SessionToolContext | undefined;
  /**
   * What the last call of definitions() found. The pool may no longer list the tools of a source
   * that has gone, so the next call looks for them here.
   */
  #sourceTools: ProxyToolDef[] = [];

  constructor(options: HostToolsOptions) {
    this.#options = options;
  }

  /**
   * Has a lasting effect: it renews the remembered source tools, on which the next list builds.
   */
  definitions(): ProxyToolDef[] {
    const { miniModel } = this.#options.config;
    const offered = new Set<string>(this.#offered().map(({ name }) => name));
    const modelNote = `\n\nDefault fast model for this session: ${miniModel}. Omit the model parameter to use it automatically.`;
    const sessionTools = getToolDefsAsJsonSchema({ includeDeveloperFeedback: true })
      .filter(({ name }) => offered.has(name))
      .map(({ name, description, inputSchema }) => ({
        name: SESSION_TOOL_PREFIX + name,
        description: name === 'call_llm' && miniModel ? description + modelNote : description,
        inputSchema,
      }));
    // The right side still reads the former list, and only then is that list replaced.
    this.#sourceTools = this.#findSourceTools();
    return [...sessionTools, ...this.#sourceTools];
  }

  /** After a sign-out a source keeps its tools: who calls one is told how the user signs in again. */
  #findSourceTools(): ProxyToolDef[] {
    const { config, isSignedOut } = this.#options;
    // Without a pool the set is empty, so no source counts as connected.
    const connected = new Set(config.mcpPool?.getConnectedSlugs());
    // A tool of a source "mail" is carried over if "mail" is no longer connected and the user is
    // signed out of it. If it was merely disconnected, its tools go; if it is connected, the
    // pool's own list is used, and a copy from here would name them twice.
    const signedOut = this.#sourceTools.filter(({ name }) => {
      const slug = splitProxyToolName(name)?.slug;
      return slug && !connected.has(slug) && isSignedOut(slug);
    });
    return [...(config.mcpPool?.getProxyToolDefs() ?? []), ...signedOut];
  }

  /** Never rejects. */
  async execute(toolName: string, args: ToolInput): Promise<ProxyToolResult> {
    const { config, prerequisites } = this.#options;
    try {
      // Comes before the tool is looked up, so it holds for session and source tools alike.
      const { allowed, blockReason = '' } = prerequisites.checkPrerequisites(toolName);
      if (!allowed) return failure(blockReason);
      const tool = this.#offered().find(({ name }) => toolName === SESSION_TOOL_PREFIX + name);
      if (tool) return await this.#executeSessionTool(tool, args);
      const isSourceTool = config.mcpPool?.isProxyTool(toolName);
      // The await matters: without it a rejected call would pass by the catch below and reach the
      // caller.
      return isSourceTool ? await config.mcpPool!.callTool(toolName, args) : failure(`Unknown proxy tool: ${toolName}`);
    } catch (error) {
      return failure(messageOf(error));
    }
  }

  #offered(): SessionToolDef[] {
    const { config, backendTools } = this.#options;
    // A headless run gets no session tools, and so needs no backend functions either. Source tools
    // are not affected.
    if (config.isHeadless) return [];
    // When this throws, definitions() passes the error on, while execute() turns it into a failed
    // result.
    assertBackendSessionToolParity(backendTools);
    return getOfferedSessionTools(config.systemPromptPreset);
  }

  async #executeSessionTool({ name, inputSchema, handler }: SessionToolDef, args: ToolInput): Promise<ProxyToolResult> {
    const { config, sessionId, backendTools } = this.#options;
    // The tool gets the parsed data instead of the raw arguments, so what the schema fills in or
    // converts is in force.
    const parsed = inputSchema.safeParse(args);
    if (!parsed.success) return failure(`Invalid arguments for ${name}:\n${z.prettifyError(parsed.error)}`);
    try {
      if (!handler) {
        // The tool was found through the offered ones, and that step has already thrown if a
        // required backend function was missing.
        const result = await backendTools[name]!(parsed.data);
        return typeof result === 'string' ? { content: result, isError: false } : result;
      }
      const context = (this.#context ??= createSessionToolContext(sessionId, config.workspace.rootPath));
      // A handler that says nothing about an error has succeeded. Its texts become one, so "a" and
      // "b" arrive as two lines.
      const { content, isError = false } = await untilWritten(() => handler(context, parsed.data));
      return { content: content.map(({ text }) => text).join('\n'), isError };
    } catch (error) {
      return failure(`${handler ? 'Session tool error' : `${name} failed`}: ${messageOf(error)}`);
    }
  }
}
