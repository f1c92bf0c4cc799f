/*
 * Holds ready-made flows as plain data: each wraps a complete flow definition in the texts and
 * icon shown in the catalog. Within a flow, values travel through placeholders: `${params.x}`
 * brings in what the user entered, `${steps.x.output}` the text of an earlier step, and `outputs`
 * names the step whose text is the result. These strings stand in single quotes on purpose of
 * syntax: between backticks TypeScript would try to evaluate the placeholders itself. The compiler
 * sees only text, so it does not notice a placeholder that names a step or parameter that is gone.
 */
import type { FlowCatalogEntry } from '../types.ts';

/**
 * When you rename a step, change its `id`, each prompt that reads it and the `from` of the output.
 * The placeholders also show what depends on what: in the code audit three steps read only
 * `folder` and `merge` reads all three, while the decision memo is a chain in which `memo` reads
 * both `options` and `critic`. A parameter is either required or has a default, and the default
 * must read well inside the prompt: `the latest tag` gives "List the commits of this repository
 * since the latest tag." In each entry `id`, `slug` and the inner `id` are the same.
 */
export const CATALOG_FLOWS: FlowCatalogEntry[] = [
  {
    id: 'research-report',
    slug: 'research-report',
    name: 'Research report',
    tagline: 'Splits a question, looks into the parts side by side and writes one checked report',
    category: 'Research',
    icon: '📚',
    flow: {
      version: 1,
      id: 'research-report',
      title: 'Research report',
      description: 'Answers a question with a sourced report of one to two pages.',
      revision: 0,
      defaults: { permissionMode: 'safe' },
      params: [{ name: 'question', type: 'text', required: true, description: 'What do you want to know?' }],
      outputs: [{ name: 'report', type: 'text', from: '${steps.report.output}' }],
      steps: [
        {
          id: 'facts',
          title: 'Established facts',
          prompt:
            'Question: ${params.question}\n\nCollect what is established about it: figures, dates, definitions. Prefer primary sources. Give every point its source, and mark what only one source says.',
        },
        {
          id: 'views',
          title: 'Differing views',
          prompt:
            'Question: ${params.question}\n\nFind where informed people disagree about it. For each point of dispute give the strongest case of each side, with sources, and what would settle it.',
        },
        {
          id: 'report',
          title: 'Report',
          prompt:
            'Write the answer to this question: ${params.question}\n\nFacts:\n${steps.facts.output}\n\nDiffering views:\n${steps.views.output}\n\nBegin with the answer in three sentences and how sure it is. Then the reasons, then what is open. Cite sources inline. Use nothing that neither text supports.',
        },
      ],
    },
  },
  {
    id: 'release-notes',
    slug: 'release-notes',
    name: 'Release notes',
    tagline: 'Reads the commits since the last release and writes notes that users understand',
    category: 'Development',
    icon: '📝',
    flow: {
      version: 1,
      id: 'release-notes',
      title: 'Release notes',
      description: 'Writes release notes from the commits since a tag.',
      revision: 0,
      defaults: { permissionMode: 'safe' },
      params: [
        { name: 'since', type: 'string', default: 'the latest tag', description: 'Tag or commit to start from' },
      ],
      outputs: [{ name: 'notes', type: 'text', from: '${steps.write.output}' }],
      steps: [
        {
          id: 'collect',
          title: 'Collect changes',
          prompt:
            'List the commits of this repository since ${params.since}. Group them by what they change for users: new, changed, fixed. Look into the diff where a message does not say. Put purely internal work into a group of its own.',
        },
        {
          id: 'write',
          title: 'Write notes',
          prompt:
            'Write release notes from this list:\n\n${steps.collect.output}\n\nOne line a change, in the words of a user, the most useful first. Leave out internal work. Say clearly what users must do themselves after updating.',
        },
      ],
    },
  },
  {
    id: 'code-audit',
    slug: 'code-audit',
    name: 'Code audit',
    tagline: 'Three independent looks at a code base, merged into one ranked list',
    category: 'Development',
    icon: '🧭',
    flow: {
      version: 1,
      id: 'code-audit',
      title: 'Code audit',
      description: 'Finds the faults of a folder of code that are worth mending first.',
      revision: 0,
      defaults: { permissionMode: 'safe' },
      params: [{ name: 'folder', type: 'string', default: '.', description: 'Folder to look at' }],
      outputs: [{ name: 'findings', type: 'text', from: '${steps.merge.output}' }],
      steps: [
        {
          id: 'security',
          title: 'Security',
          prompt:
            'Read the code in ${params.folder} for holes that someone outside could use: unchecked input, missing permission checks, leaked secrets. Show for each how it would be used. Report nothing that you could not trace through the code.',
        },
        {
          id: 'correctness',
          title: 'Correctness',
          prompt:
            'Read the code in ${params.folder} for results that are wrong: edge cases, errors that are swallowed, races, lost data. Give for each an input that shows it.',
        },
        {
          id: 'upkeep',
          title: 'Upkeep',
          prompt:
            'Read the code in ${params.folder} as its next maintainer. What would cost you the most time: what is written twice, misleading or untested? Name places, not principles.',
        },
        {
          id: 'merge',
          title: 'One list',
          prompt:
            'Merge these findings into one list, the most harmful first, at most fifteen. Drop repeats, and drop what the code does not bear out when you look again.\n\n${steps.security.output}\n\n${steps.correctness.output}\n\n${steps.upkeep.output}',
        },
      ],
    },
  },
  {
    id: 'decision-memo',
    slug: 'decision-memo',
    name: 'Decision memo',
    tagline: 'Lays out the options, lets a critic attack them and recommends one',
    category: 'Writing',
    icon: '⚖️',
    flow: {
      version: 1,
      id: 'decision-memo',
      title: 'Decision memo',
      description: 'Prepares a decision on one page.',
      revision: 0,
      defaults: { permissionMode: 'safe' },
      params: [
        { name: 'decision', type: 'text', required: true, description: 'What is to be decided?' },
        { name: 'limits', type: 'text', default: 'none given', description: 'Budget, dates and other limits' },
      ],
      outputs: [{ name: 'memo', type: 'text', from: '${steps.memo.output}' }],
      steps: [
        {
          id: 'options',
          title: 'Options',
          prompt:
            'Decision: ${params.decision}\nLimits: ${params.limits}\n\nGive three or four options that really differ, doing nothing among them. For each: what it costs, what it brings, what it closes off, and what must be true for it to work.',
        },
        {
          id: 'critic',
          title: 'Objections',
          prompt:
            'Attack each of these options as its sharpest critic would. Name the one way in which it most likely fails, and an early sign of it.\n\n${steps.options.output}',
        },
        {
          id: 'memo',
          title: 'Memo',
          prompt:
            'Write a memo of one page on this decision: ${params.decision}\n\nOptions:\n${steps.options.output}\n\nObjections:\n${steps.critic.output}\n\nRecommendation first, then why, then the best alternative and when to switch to it, then the first step.',
        },
      ],
    },
  },
];
