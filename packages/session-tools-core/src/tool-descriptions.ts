/*
 * Holds the text that the model reads for each session tool, keyed by the tool's name. Lists are
 * joined with single line breaks and the paragraphs of spawn_session with blank lines, while the
 * browser tool brings its text from its own module. Several texts promise behaviour that lives
 * elsewhere, so the two must change together. The "# /// script" marker of transform_data, for
 * example, is what declaresPackages in runtime/script-run.ts looks for: it must begin a line with
 * nothing but white space after it, and it counts only when the language is python3.
 */
import { BROWSER_TOOL_DESCRIPTION } from './browser/help.ts';

/** What tells the model when to use each tool. */
export const TOOL_DESCRIPTIONS = {
  SubmitPlan:
    'Submit a plan for the user to review. Write it as a Markdown file into the plans folder of the session first. ' +
    'The turn ends here; the user answers with a new message.',
  AskUser:
    'Ask the user a question that only they can answer, with choices where they help. ' +
    'The turn ends here; the answer arrives as a new message.',
  config_validate: 'Check configuration files after you changed them, and before you tell the user that it works.',
  skill_validate: "Check a skill's SKILL.md: its name, its front matter and its text.",
  mermaid_validate: 'Check that a Mermaid diagram can be drawn. Use it for diagrams of more than a few lines.',
  source_test: 'Test a source: its configuration, its connection and its sign-in. Enables it when it works.',
  source_oauth_trigger: 'Ask the user to sign in to a source that uses OAuth. The turn ends until they have.',
  source_google_oauth_trigger: 'Ask the user to sign in with Google for a source. The turn ends until they have.',
  source_slack_oauth_trigger: 'Ask the user to sign in with Slack for a source. The turn ends until they have.',
  source_microsoft_oauth_trigger: 'Ask the user to sign in with Microsoft for a source. The turn ends until they have.',
  source_credential_prompt:
    'Show the user a form for the credentials of a source. Never ask for secrets in the conversation itself.',
  update_user_preferences: 'Remember what the user told you about themselves, for all later sessions.',
  transform_data:
    'Run a script that turns files of the session into a new file in its data folder, such as a table for a chart. ' +
    'Use it for data that is too large to read. Outside Execute mode it has no network; ' +
    'Python that names packages in a "# /// script" block gets them in Ask mode too, once the user has agreed.',
  script_sandbox:
    'Run a short script for calculations and parsing, and get what it prints. It has no network, starts in the ' +
    "session's data folder and can write only in the session's data, plans and attachments.",
  render_template: "Render a source's HTML template with data.",
  send_developer_feedback: 'Tell the developers of this application about a fault or a missing feature.',
  call_llm: [
    'Invoke a secondary LLM for focused subtasks. Use for:',
    '- Cost optimization: use a smaller model for simple tasks (summarization, classification)',
    '- Structured output: JSON schema compliance via native backend support',
    '- Parallel processing: call multiple times in one message - all run simultaneously',
    '- Context isolation: process content without polluting main context',
    '',
    "Put text/content directly in the 'prompt' parameter. Do NOT pass inline text via attachments.",
    "Only use 'attachments' for existing file paths on disk - the tool loads file content automatically.",
    'For large files (>2000 lines), use {path, startLine, endLine} to select a portion.',
  ].join('\n'),
  spawn_session: [
    'Create a new session that runs independently with its own prompt, connection, model, and sources.',
    'Use this to delegate tasks to parallel sessions — research, analysis, drafts, or any work that benefits from separate context.',
    "Call with help=true first to discover available connections, models, and sources.\nWhen spawning, the 'prompt' parameter is required.",
    'Optional overrides: model, llmConnection, permissionMode, thinkingLevel, enabledSourceSlugs, labels, workingDirectory. Omitted fields inherit from the spawning session or the workspace default.',
    'thinkingLevel is silently ignored on non-reasoning models (e.g. gpt-4o, gemini-2.5-flash) — the SDK drops the reasoning param rather than erroring.',
    "The spawned session appears in the session list and runs fire-and-forget.\nOnly use 'attachments' for existing file paths on disk — the tool reads them automatically.",
  ].join('\n\n'),
  browser_tool: BROWSER_TOOL_DESCRIPTION,
  set_session_labels: 'Replace the labels of a session. Look at the session first: labels you leave out are removed.',
  set_session_status: 'Set the status of a session, such as "needs-review". Closing a task is left to the user.',
  get_session_info: "Read a session's name, labels, status, folder, model and mode.",
  list_sessions: "List the workspace's sessions, filtered and in pages.",
  list_background_tasks: 'List the background tasks of a session and how they stand.',
  send_agent_message: 'Send a message to another session. Its agent works on it by itself and may reply later.',
  list_flows: "List the workspace's flows: steps that run in a fixed order.",
  get_flow_run: 'Read how a run of a flow stands.',
  run_flow: 'Run a flow. Without waiting you are told when it has finished.',
  build_process: 'Build a process of connected steps on the canvas, one block for each. Nothing is run.',
  read_canvas: 'Read the blocks, connections and groups of the canvas.',
  edit_canvas: [
    'Change blocks, connections and groups of the canvas, by the ids that read_canvas gives.',
    'The edits are applied in order, all or none. Each "op" takes its own fields:',
    '- add_step: prompt, and any of after (the blocks that feed it), model, permission_mode, sources',
    '- update_block: block, and any of prompt, model, permission_mode, sources, enabled',
    '- connect, disconnect: from, to',
    '- rename_group: group, name',
    '- remove_block: block',
  ].join('\n'),
  list_messaging_channels: 'List the chats on messaging platforms that are connected to a session.',
  unbind_messaging_channel: 'Disconnect this session from its chats on messaging platforms.',
} as const;

/**
 * Taken from the keys above, so adding or removing an entry changes the type wherever it is used.
 * The const assertion isn't needed for the keys; it keeps the texts literal and read-only. In
 * tool-defs.ts a map of the same name is built from the tool table and cast to a record over this
 * type, so that cast doesn't prove that the table has each name: a new entry here needs its
 * definition there. Renaming send_developer_feedback must also reach getSessionToolDefs, which
 * leaves that tool out by comparing its name.
 */
export type SessionToolName = keyof typeof TOOL_DESCRIPTIONS;
