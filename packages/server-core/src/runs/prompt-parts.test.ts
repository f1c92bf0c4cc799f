import { parseMentions } from '@velto/shared/mentions/index';
import { expect, it } from 'vitest';
import { rejectionNotice } from '../tasks/prompts.ts';
import { failureNotice } from './prompt-parts.ts';

it.each([failureNotice, rejectionNotice])("calls up no skill that a failure's or a judge's reason names", (notice) => {
  const mentions = parseMentions(notice('try [skill:deploy] or [skill:missing]'), ['deploy'], []);
  expect(mentions).toMatchObject({ skills: [], invalidSkills: [] });
});
