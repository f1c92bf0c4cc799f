/*
 * Holds ready-made skills for development work as plain data, which the default catalog puts ahead
 * of the office skills in the order given here. Each entry has three layers: the texts for someone
 * browsing the catalog, the `skill` block with name, description and icon, and `content`, the
 * instructions themselves in Markdown. The tagline says what one gains, while the description also
 * says when to use the skill, so the two are worded apart and need separate care.
 */
import type { SkillCatalogEntry } from '../types.ts';

/**
 * Every entry below takes this through the shorthand `category`, so a new value moves all of them
 * at once, and renaming the constant means writing the property out.
 */
const category = 'Development';

/**
 * Don't derive `id` from `slug` or the other way round: they differ in `commit-message` with
 * `commit-messages`, and in `explain-codebase` with `explain-this-code-base`. Name and icon appear
 * both outside and inside `skill`, and the name once more as the heading of `content`, so a rename
 * touches all three places. The content stands at the left margin because a template literal keeps
 * its spaces and line breaks: indenting it with the code would put those spaces into the Markdown,
 * where four or more can turn text into a code block. A backtick or `${` within it needs a
 * backslash.
 */
export const DEVELOPMENT_SKILLS: SkillCatalogEntry[] = [
  {
    id: 'code-review',
    slug: 'code-review',
    name: 'Code review',
    tagline: 'Reviews changes for faults that matter, with a way to show each',
    category,
    icon: '🔍',
    skill: {
      name: 'Code review',
      description: 'Reviews uncommitted changes, a branch or a pull request. Use it when the user asks for a review.',
      icon: '🔍',
    },
    content: `# Code review

Review as someone who will be woken at night when this code fails.

1. Find out what the change is for: the issue, the description, the commit messages. Ask if you can't tell.
2. Read the whole diff, then the code around it: callers, the data that comes in, the tests.
3. Look for, in this order:
   - wrong results: edge cases, empty and huge inputs, errors that are swallowed, two things at once;
   - harm: lost data, holes that input from outside can use, secrets in logs;
   - breakage: changed behaviour that callers, stored files or other versions rely on;
   - upkeep: what the next reader will misunderstand.
4. Check every finding before you report it: trace it through the code or run it. Drop what you can't show.

Report the findings in order of harm, each with file and line, what happens, an input that shows it, and the smallest
fix. Leave matters of taste out unless the project has a rule for them. If all is well, say what you checked.
`,
  },
  {
    id: 'find-the-cause',
    slug: 'find-the-cause',
    name: 'Find the cause',
    tagline: 'Tracks a bug to its root before anything is changed',
    category,
    icon: '🐞',
    skill: {
      name: 'Find the cause',
      description: 'Debugs a failure methodically. Use it for bugs, failing tests and unexplained behaviour.',
      icon: '🐞',
    },
    content: `# Find the cause

Don't change code until you can explain the failure.

1. **See it fail.** Get the exact error and the shortest way to produce it. If it fails only sometimes, run it often
   enough to know how often.
2. **Narrow it down.** Halve the distance each time: the last version that worked, half of the input, half of the
   code path. Note each result, also the dull ones.
3. **State a cause that can be wrong.** "X is empty here because Y runs first." Then look for what would disprove it.
4. **Prove it.** Change one thing and predict the result before you run it.
5. **Mend the cause, not the symptom.** Write a test that fails without the fix. Look for the same mistake elsewhere.

Tell the user the cause in two sentences, then the fix, then what else it could affect. If three ideas in a row were
wrong, stop and question what you took for granted.
`,
  },
  {
    id: 'write-tests',
    slug: 'write-tests',
    name: 'Write tests',
    tagline: 'Few tests that catch real faults, in the style of the project',
    category,
    icon: '🧪',
    skill: {
      name: 'Write tests',
      description: 'Adds tests for existing or new code. Use it when the user asks for tests or better coverage.',
      icon: '🧪',
    },
    content: `# Write tests

1. Read two or three tests of the project and follow their style, helpers and place.
2. List what the code promises to its callers. Test promises, not how they are kept.
3. Choose the cases by what would hurt: the main path, each way to fail, the edges (none, one, many, the limit, odd
   characters, twice at once). Put similar cases into a table.
4. Use the real thing where it is fast; replace only the network, the clock and chance.
5. Break the code on purpose and see the test fail. A test that can't fail is worse than none.

Name a test after what it shows ("an empty cart has no delivery costs"). Don't test the language, the framework or
private details. Say at the end what you left untested and why.
`,
  },
  {
    id: 'commit-message',
    slug: 'commit-messages',
    name: 'Commit messages',
    tagline: 'Splits changes sensibly and describes why they were made',
    category,
    icon: '✍️',
    skill: {
      name: 'Commit messages',
      description: 'Prepares commits and writes their messages. Use it when the user wants to commit.',
      icon: '✍️',
    },
    content: `# Commit messages

1. Look at the status and the whole diff. Leave out files that don't belong: secrets, builds, notes to yourself.
2. One commit for one change that can be understood and undone alone. Propose a split when there are several.
3. Follow the form of the last twenty messages of the repository.

Without a form to follow: a first line of at most 70 characters that says what the change does ("Keep the draft when a
message fails to send"), an empty line, then why it was needed and what a reader could stumble over. The diff shows
how; don't repeat it.

Show the message before you commit. Never rewrite commits that were pushed, and never skip the checks of the repository
without asking.
`,
  },
  {
    id: 'explain-codebase',
    slug: 'explain-this-code-base',
    name: 'Explain this code base',
    tagline: 'A guided tour for someone who starts today',
    category,
    icon: '🗺️',
    skill: {
      name: 'Explain this code base',
      description:
        'Explains how a project is built. Use it when the user is new to a repository or asks where things are.',
      icon: '🗺️',
    },
    content: `# Explain this code base

Write for a good developer who starts on this project today.

1. What it is and who uses it, in three sentences.
2. How to run it, its tests and its checks. Try the commands before you name them.
3. The road of one typical request or action through the code, with the files it passes, in order.
4. A map: the five to ten folders that matter, one line each. Leave the others out.
5. What surprises: conventions, traps, parts that are older or odder than the rest.
6. Where to begin for the two or three most likely first tasks.

Link to files and lines instead of copying code. Say what you inferred and did not check.
`,
  },
];
