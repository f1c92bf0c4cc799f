import { errorResponse, errorText, successResponse } from '../response.ts';
import type { QuestionRequest, ToolHandler } from '../types.ts';

export const handleSubmitPlan: ToolHandler = async ({ fs, callbacks }, { planPath }) => {
  const path = String(planPath ?? '');
  if (!fs.exists(path)) {
    return errorResponse(`Plan file not found at ${path}. Please write the plan file first using the Write tool.`);
  }
  try {
    fs.readFile(path);
  } catch (error) {
    return errorResponse(`Failed to read plan file: ${errorText(error)}`);
  }
  await callbacks.onPlanSubmitted(path);
  return successResponse('Plan submitted for review. Waiting for user feedback.');
};

/** Each is a button, and nobody reads more. */
const MOST_OPTIONS = 100;

export const handleAskUser: ToolHandler = async ({ sessionId, callbacks }, args) => {
  const question = String(args.question ?? '').trim();
  if (!question) return errorResponse('AskUser requires a non-empty `question`.');
  const given = Array.isArray(args.options) ? args.options : [];
  const options = given.map((option) => String(option).trim()).filter(Boolean);
  if (options.length > MOST_OPTIONS) return errorResponse(`AskUser takes at most ${MOST_OPTIONS} options.`);
  const request: QuestionRequest = {
    requestId: `${Date.now()}-question`,
    sessionId,
    question,
    ...(options.length ? { options } : {}),
    allowFreeText: typeof args.allowFreeText === 'boolean' ? args.allowFreeText : options.length === 0,
  };
  if (!callbacks.onQuestionAsked) return errorResponse('Asking the user is not available in this session.');
  await callbacks.onQuestionAsked(request);
  return successResponse('Question presented to the user. Waiting for their answer.');
};
