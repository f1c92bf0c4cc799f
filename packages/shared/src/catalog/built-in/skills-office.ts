/*
 * Supplies ready-made skills for writing, research, data and mail as plain constants, with no
 * logic of its own. An entry has two layers: the outer fields describe it in the catalog, while
 * `skill` and `content` hold the metadata and the Markdown instructions of the skill itself. Name
 * and icon stand in both layers as separate literals, so a change to one has to be made in the
 * other too. The list is spread into `CATALOG_SKILLS` behind the development skills, so the order
 * here is also the order there.
 */
import type { SkillCatalogEntry } from '../types.ts';

/**
 * A slug is the name in lower case with hyphens for spaces: "Reply drafts" gives `reply-drafts`,
 * although the id of that entry is `reply-draft`. The catalog test holds the skills of the default
 * catalog to this rule, so a new name forces a new slug. `content` is a template literal: its
 * lines start at column zero because indentation would become part of the Markdown, and a backtick
 * or `${` in the text has to be escaped. Required texts such as the tagline must not be empty,
 * since validation drops an entry that lacks one.
 */
export const OFFICE_SKILLS: SkillCatalogEntry[] = [
  {
    id: 'plain-writing',
    slug: 'plain-writing',
    name: 'Plain writing',
    tagline: 'Makes a text shorter and clearer without changing what it says',
    category: 'Writing',
    icon: '✏️',
    skill: {
      name: 'Plain writing',
      description:
        'Edits texts for clarity. Use it when the user wants a text shortened, improved or made easier to read.',
      icon: '✏️',
    },
    content: `# Plain writing

Keep the author's meaning, facts and voice. Ask when a passage can mean two things.

- Say the main point first. Cut the run-up.
- One thought a sentence, one topic a paragraph.
- Verbs instead of nouns ("decide", not "make a decision"); say who does what.
- The short word, the concrete example, the exact number.
- Cut what readers know already, what is said twice, and words that only add weight ("very", "in order to").
- Keep terms the same throughout; don't vary them for style.

Return the edited text first. Then list the changes that touch the meaning, and questions to the author. Leave quotes,
names and legal wording as they are.
`,
  },
  {
    id: 'meeting-notes',
    slug: 'meeting-notes',
    name: 'Meeting notes',
    tagline: 'Turns a transcript or rough notes into decisions and tasks',
    category: 'Writing',
    icon: '🗒️',
    skill: {
      name: 'Meeting notes',
      description: 'Writes minutes from a transcript, a recording or rough notes.',
      icon: '🗒️',
    },
    content: `# Meeting notes

People read notes to learn what was decided and what they must do. Give them that, in this order:

1. **Decisions**: each in one sentence, with the reason if it was given.
2. **Tasks**: who, what, until when. Write "nobody yet" or "no date" instead of guessing.
3. **Open questions**: what was left undecided, and who can settle it.
4. **Background**: at most five lines on what someone who was absent needs.

Don't retell who said what unless it matters for a decision. Mark what you could not hear or understand. Keep remarks
about people out. If the user has a place for tasks, offer to enter them there, and wait for a yes.
`,
  },
  {
    id: 'research-brief',
    slug: 'research-brief',
    name: 'Research brief',
    tagline: 'Answers a question with sources, and says how sure it is',
    category: 'Research',
    icon: '🔭',
    skill: {
      name: 'Research brief',
      description:
        'Researches a question on the web or in the sources of the workspace and writes a short, sourced answer.',
      icon: '🔭',
    },
    content: `# Research brief

1. Make sure what the answer is for: a purchase, a talk, a decision. It decides what counts.
2. Search widely first, then read the few best sources in full. Go to the origin of a figure, not to those who quote it.
3. Look on purpose for what speaks against your answer.
4. Check dates. Say when something may have changed since.

Write one page at most: the answer in three sentences with how sure you are; the evidence, each point with its source;
what remains open; what you would look at next. Keep apart what sources say and what you conclude. Never cite a source
that you have not opened.
`,
  },
  {
    id: 'table-analysis',
    slug: 'table-analysis',
    name: 'Table analysis',
    tagline: 'Checks a spreadsheet or CSV file, then answers with figures that hold',
    category: 'Data',
    icon: '📊',
    skill: {
      name: 'Table analysis',
      description: 'Analyses CSV files and spreadsheets. Use it when the user has a table and a question.',
      icon: '📊',
      globs: ['**/*.csv', '**/*.tsv', '**/*.xlsx'],
    },
    content: `# Table analysis

Never change the original file; write results beside it.

1. **Know the table**: rows, columns, what one row stands for, the period it covers.
2. **Distrust it**: repeated rows, gaps, mixed units and date forms, sums inside the data, numbers stored as text. Tell
   what you found and how you treat it before you go on.
3. **Compute with code**, not in your head. Keep the script, so that the figures can be made again.
4. **Check**: do the parts add up to the whole? Recompute one figure in another way.

Answer the question in the first sentence, with the figure. Then a small table or one chart, then what limits the
result. Say "goes with", not "causes", unless the data can show it.
`,
  },
  {
    id: 'reply-draft',
    slug: 'reply-drafts',
    name: 'Reply drafts',
    tagline: 'Drafts answers to mail and messages in your own tone',
    category: 'Communication',
    icon: '✉️',
    skill: {
      name: 'Reply drafts',
      description: 'Drafts replies to mails and messages. Use it when the user wants to answer someone.',
      icon: '✉️',
    },
    content: `# Reply drafts

1. Read the whole thread. List for yourself what the other side asks, and which of it the user can answer now.
2. If there are earlier messages by the user, take their greeting, length and tone.
3. Answer every question, in the order of importance to the reader. Put what they must do next into a sentence of its
   own, with a date.
4. For a refusal: the no first, one honest reason, an alternative if there is one.

Give one draft, not three. Put what only the user can know into [brackets]. Never promise dates, money or work that the
user has not agreed to, and never send anything yourself.
`,
  },
];
