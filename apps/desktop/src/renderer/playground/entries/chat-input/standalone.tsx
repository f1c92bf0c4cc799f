/*
 * Registers two playground entries: a text area that offers skills for a mention, and a row of
 * removable mention badges. In the first, a change goes to the text state, the mention hook and
 * the height hook in turn, and a chosen skill comes back as a whole new text. Both hooks work with
 * the ref of the same text area.
 */
import type { LoadedSkill } from '@velto/shared/skills/types';
import { useState } from 'react';
import { ActiveMentionBadges, type ParsedMention } from '../../../components/chat-input/standalone/MentionBadge.tsx';
import { InlineSkillMention, useInlineSkillMention } from '../../../components/chat-input/standalone/skill-mention.tsx';
import { useAutoGrow } from '../../../components/chat-input/standalone/use-auto-grow.ts';
import { entry } from '../../registry/entry.ts';

/**
 * The cast lets these samples carry just slug, name and description; a component that reads
 * another field needs it added here.
 */
const SKILLS = [
  { slug: 'review', metadata: { name: 'Review', description: 'Reads a change for faults' } },
  { slug: 'release', metadata: { name: 'Release', description: 'Writes the notes and the tag' } },
] as LoadedSkill[];

const MENTIONS: ParsedMention[] = [
  { id: 'review', type: 'skill', label: 'Review' },
  { id: 'src/app.ts', type: 'file', label: 'app.ts' },
];

function SkillField({ maxHeight }: { maxHeight: number }) {
  const [text, setText] = useState('');
  const { ref, adjustHeight } = useAutoGrow({ maxHeight });
  const mention = useInlineSkillMention({ inputRef: ref, skills: SKILLS });
  return (
    <>
      <textarea
        ref={ref}
        value={text}
        placeholder="Type @ for a skill"
        className="bg-input ring-line mt-40 w-100 resize-none rounded-md p-3 ring-1 outline-none"
        onChange={({ target }) => {
          // The hook gets value and caret from the event because `text` still holds the value of
          // the last render. The element itself already has the new text, so its height can be
          // adjusted at once.
          setText(target.value);
          mention.handleInputChange(target.value, target.selectionStart);
          adjustHeight();
        }}
      />
      <InlineSkillMention
        open={mention.isOpen}
        filter={mention.filter}
        position={mention.position}
        skills={SKILLS}
        onOpenChange={mention.close}
        onSelect={(slug) => setText(mention.handleSelect(slug))}
      />
    </>
  );
}

/**
 * Badges are removed by `id`, so mentions need distinct ids: removing `review` leaves
 * `src/app.ts`.
 */
export const entries = [
  entry(SkillField, {
    id: 'inline-skill-mention',
    name: 'Skill Mentions in a Text Area',
    category: 'Chat Inputs',
    description: 'A plain field that grows with its text and offers skills after "@"',
    controls: { maxHeight: 200 },
  }),
  entry(ActiveMentionBadges, {
    id: 'mention-badges',
    name: 'Mention Badges',
    category: 'Chat Inputs',
    description: 'Mentions as badges that can be removed',
    sample: { mentions: MENTIONS },
    events: { onRemove: ({ mentions }, id) => ({ mentions: mentions.filter((mention) => mention.id !== id) }) },
  }),
];
