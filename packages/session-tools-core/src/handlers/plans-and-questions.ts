/*
 * Hands a plan or a question from the agent to the user through callbacks of the session context.
 * Both handlers check their input first and call back only when it holds, so a rejected call shows
 * the user nothing. The result does not carry the user's answer; it only says that one is awaited.
 */
import { z } from 'zod';
import { errorResponse, errorText, successResponse, type ToolResult } from '../response.ts';
import type { QuestionRequest, SessionToolContext } from '../types.ts';

export const SubmitPlanSchema = z.object({
  planPath: z.string().describe('Absolute path of the plan file that you wrote'),
});

export async function handleSubmitPlan(
  { fs, callbacks }: SessionToolContext,
  { planPath: path }: z.output<typeof SubmitPlanSchema>,
): Promise<ToolResult> {
  if (!fs.exists(path)) {
    return errorResponse(`Plan file not found at ${path}. Please write the plan file first using the Write tool.`);
  }
  // The content is dropped. A path that exists can still be a folder or unreadable, and this finds
  // out before the plan is announced.
  try {
    fs.readFile(path);
  } catch (error) {
    return errorResponse(`Failed to read plan file: ${errorText(error)}`);
  }
  await callbacks.onPlanSubmitted(path);
  return successResponse('Plan submitted for review. Waiting for user feedback.');
}

export const AskUserSchema = z.object({
  question: z.string().describe('The question, complete and understandable by itself'),
  options: z.array(z.string()).optional().describe('Choices to offer, each a short answer'),
  allowFreeText: z.boolean().optional().describe('Whether the user may type an answer of their own'),
});

/** Each option is a button, and nobody reads more. */
const MOST_OPTIONS = 100;

export async function handleAskUser(
  { sessionId, callbacks }: SessionToolContext,
  args: z.output<typeof AskUserSchema>,
): Promise<ToolResult> {
  const question = args.question.trim();
  if (!question) return errorResponse('AskUser requires a non-empty `question`.');
  // Blank options go before the limit is checked, so 101 entries with two blank ones count as 99
  // and pass.
  const options = (args.options ?? []).map((option) => option.trim()).filter(Boolean);
  if (options.length > MOST_OPTIONS) return errorResponse(`AskUser takes at most ${MOST_OPTIONS} options.`);
  // Without options the field is left out and free text defaults to allowed. With ['Yes', ' '] the
  // options are ['Yes'] and free text defaults to off. An explicit allowFreeText wins in both
  // cases.
  const request: QuestionRequest = {
    requestId: `${Date.now()}-question`,
    sessionId,
    question,
    ...(options.length ? { options } : {}),
    allowFreeText: args.allowFreeText ?? options.length === 0,
  };
  if (!callbacks.onQuestionAsked) return errorResponse('Asking the user is not available in this session.');
  await callbacks.onQuestionAsked(request);
  return successResponse('Question presented to the user. Waiting for their answer.');
}
