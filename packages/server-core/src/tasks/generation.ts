/*
 * Has an agent session plan a goal as a task in yaml, and parses what it replies. generateTask
 * creates a hidden session and returns its id, while author goes on in the background and hands
 * its result to onResult. author sends the request, takes the yaml out of the reply and parses it;
 * when that is invalid, it sends the errors to the same session and tries again. Failures on the
 * way are caught and become a result with an error text, so onResult hears of them too.
 */
import type { ValidationIssue } from '@velto/shared/config/validation-result';
import type { SessionHost } from '@velto/shared/protocol/sessions';
import type { TaskGenerateAck, TaskGenerateRequest, TaskGenerateResult } from '@velto/shared/protocol/tasks';
import { TASK_CAPS } from '@velto/shared/tasks/spec';
import { parseTaskYaml } from '@velto/shared/tasks/storage';
import { messageOf } from '@velto/shared/utils/message-of';
import { askSession } from '../runs/ask-session.ts';
import { inBackground } from '../runs/run-deps.ts';
import { sessionLogger } from '../sessions/runtime-hooks.ts';
import { toTaskValidationDto } from '../runs/validation-dto.ts';

const GENERATE_TIMEOUT = { ms: 180_000, message: 'Task generation timed out' };
/**
 * Counts the first request as well, so an invalid draft leads to at most two repair requests.
 */
const MAX_GENERATE_ATTEMPTS = 3;

/**
 * The placeholders are escaped because the model has to see them as written; unescaped, this
 * template literal would evaluate nodes and item here.
 */
const FORMAT = `id: a-lowercase-slug
title: A short title
goal: What the task must achieve
acceptance_criteria: How to tell that it is done
nodes:
  - id: find
    title: Find the open points
    prompt: List the open points as a JSON array of texts.
  - id: solve
    title: Solve each
    depends_on: [find]
    for_each: \${nodes.find.output}
    prompt: "Solve this point: \${item}"`;

function buildGeneratorPrompt({ goal, title }: TaskGenerateRequest): string {
  // The rules that show placeholders stand in single quotes, which keeps them literal, while the
  // goal, the format and the node limit are filled in. A title made of blanks is left out.
  return [
    'Plan the goal below as a task: a graph of steps, each done by an agent in a session of its own. Do not do the work.',
    `Goal: ${goal}${title?.trim() ? `\nTitle: ${title.trim()}` : ''}`,
    `Reply with the task.yaml in one fenced yaml block, in this format:\n\`\`\`yaml\n${FORMAT}\n\`\`\``,
    [
      '- A node knows only its own prompt. Hand it earlier results with ${nodes.<id>.output}, and list <id> in depends_on.',
      '- Nodes that do not depend on each other run side by side.',
      '- for_each runs a node once per item. approval: true makes it wait for a person; use it before what cannot be undone.',
      '- kind: route lets a node choose one of its dependents. kind: verify fails unless the work passes its check.',
      '- loop: {until: \'${output} contains "DONE"\', max: 3} repeats a node, which gets its last result as ${carry}.',
      `- Use as few nodes as the goal needs, and never more than ${TASK_CAPS.maxNodes}.`,
    ].join('\n'),
  ].join('\n\n');
}

/**
 * Sends the errors without the yaml they refer to, so it has to go to the session that wrote the
 * yaml.
 */
const buildRepairPrompt = (errors: readonly ValidationIssue[]) =>
  [
    'That task.yaml is not valid:',
    ...errors.map(({ path, message }) => `- ${path}: ${message}`),
    'Reply with the whole corrected task.yaml in one fenced yaml block.',
  ].join('\n');

/** Fences inside a prompt are indented, so only those at the start of a line count. */
export const extractYaml = (reply: string): string =>
  ([...reply.matchAll(/^```(?:ya?ml|json)?[ \t]*\r?\n([^]*?)^```/gim)].at(-1)?.[1] ?? reply).trim();

async function author(
  host: SessionHost,
  orchestratorSessionId: string,
  request: TaskGenerateRequest,
): Promise<TaskGenerateResult> {
  const startedAt = Date.now();
  const facts = () => ({ sessionId: orchestratorSessionId, elapsedMs: Date.now() - startedAt });
  try {
    // The loop has no end condition of its own. Invalid replies in turns 1 and 2 lead to another
    // request; turn 3 returns what was parsed even if it is invalid, so that the caller gets the
    // draft together with its errors.
    for (let turns = 1, prompt = buildGeneratorPrompt(request); ; turns++) {
      const yaml = extractYaml(
        await askSession(host, orchestratorSessionId, prompt, { isAttended: false, timeout: GENERATE_TIMEOUT }),
      );
      // An empty reply is put down to the session's last error when there is one, which ends the
      // attempts. Without such an error the empty text goes to the parser like any other.
      const failure = !yaml && host.getSessionLastError(orchestratorSessionId);
      if (failure) throw new Error(failure);
      const parsed = parseTaskYaml(yaml);
      prompt = buildRepairPrompt(parsed.errors);
      if (!parsed.valid && turns < MAX_GENERATE_ATTEMPTS) continue;
      const slug = parsed.spec?.id ?? '';
      sessionLogger().info('generate finished', { ...facts(), valid: parsed.valid, turns, slug });
      return { orchestratorSessionId, slug, spec: parsed.spec, yaml, validation: toTaskValidationDto(parsed) };
    }
  } catch (failure) {
    const error = messageOf(failure);
    sessionLogger().error('generate failed', { ...facts(), error });
    // After a timeout the session may still be at work on its turn, so it is told to stop. The
    // result does not wait for that.
    inBackground(host.cancelProcessing(orchestratorSessionId, true));
    return { orchestratorSessionId, slug: '', yaml: '', validation: { valid: false, errors: [], warnings: [] }, error };
  }
}

/** Answers once the hidden draft exists. Saves nothing: the editor adopts the draft or discards it. */
export async function generateTask(
  host: SessionHost,
  workspaceId: string,
  request: TaskGenerateRequest,
  onResult: (result: TaskGenerateResult) => void,
): Promise<TaskGenerateAck> {
  const { title, cwd, projectId, model, llmConnection, permissionMode, enabledSourceSlugs } = request;
  // Awaited outside of author, so a session that cannot be created rejects this call and onResult
  // is not called.
  const { id } = await host.createSession(workspaceId, {
    name: title?.trim() || 'New task',
    sessionStatus: 'todo',
    taskDraft: true,
    hidden: true,
    workingDirectory: cwd,
    projectId,
    model,
    llmConnection,
    permissionMode,
    enabledSourceSlugs: enabledSourceSlugs?.length ? enabledSourceSlugs : undefined,
  });
  sessionLogger().info('generate started', { workspaceId, sessionId: id, model, projectId, permissionMode });
  // Not awaited, because up to three turns with a limit of 180 seconds each may pass before the
  // result is there.
  inBackground(author(host, id, request).then(onResult));
  return { orchestratorSessionId: id };
}
