import { cn, escapeHidden, escapeToLine, fileNameOf, LongText } from '@velto/ui';
import { useAtomValue } from 'jotai';
import { File, Folder, UserRound, GraduationCap } from 'lucide-react';
import { memo, type ReactNode } from 'react';
import { colleaguesAtom, skillsAtom, sourcesAtom } from '../../../../atoms/entities/workspace-entities.ts';
import { SourceAvatar } from '../../../entities/avatars/SourceAvatar.tsx';
import { splitMentions, type PromptMention } from './prompt-mentions.ts';

/** Shows all of what the agent gets: an agent can write a prompt too, and the user runs it as it reads. */
function Chip({ icon, folder = '', name }: { icon: ReactNode; folder?: string; name: string }) {
  return (
    <span className="bg-paper ring-line inline-flex items-baseline gap-1 rounded-sm px-1.5 text-[0.92em] font-medium ring-1 *:first:size-3.5 *:first:self-center">
      {icon}
      <span>
        <span className="text-faint font-normal">{escapeToLine(folder)}</span>
        {escapeToLine(name)}
      </span>
    </span>
  );
}

function Mention({ type, id, text }: PromptMention) {
  const skills = useAtomValue(skillsAtom);
  const sources = useAtomValue(sourcesAtom);
  const colleagues = useAtomValue(colleaguesAtom);
  if (type === 'colleague')
    return <Chip icon={<UserRound />} name={colleagues.find((one) => one.id === id)?.name || id} />;
  if (type === 'skill')
    return <Chip icon={<GraduationCap />} name={skills.find(({ slug }) => slug === id)?.metadata.name || id} />;
  if (type !== 'source') {
    const name = fileNameOf(id);
    const folder = id.slice(0, id.length - name.length);
    return <Chip icon={type === 'file' ? <File /> : <Folder />} folder={folder} name={name} />;
  }
  const source = sources.find(({ config }) => config.slug === id);
  return source ? <Chip icon={<SourceAvatar source={source} size="xs" />} name={source.config.name || id} /> : text;
}

/** A prompt with its mentions as the chips that they were when they were typed. */
export const AirPromptText = memo(function AirPromptText({ text, className }: { text: string; className?: string }) {
  return (
    // Set like the field's text: the prompt may hold a word of a hundred thousand letters.
    <p dir="auto" className={cn('[font-kerning:none] wrap-anywhere whitespace-break-spaces', className)}>
      {splitMentions(text).map((part, index) =>
        typeof part === 'string' ? (
          <LongText key={index}>{escapeHidden(part)}</LongText>
        ) : (
          <Mention key={index} {...part} />
        ),
      )}
    </p>
  );
});
