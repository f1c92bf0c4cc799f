/*
 * Offers skills while someone types "@" in a plain text field. The hook is told of each change,
 * finds an unfinished mention before the caret and keeps the text on both sides of it; its open
 * flag, filter and position are what the menu component needs. The focus stays in the field, so
 * the menu listens for keys on the document. Once a skill is picked, the hook returns the full new
 * text, which its caller has to write into the field.
 */
import type { LoadedSkill } from '@velto/shared/skills/types';
import { useEffect, useId, useRef, useState, type RefObject } from 'react';
import { useTranslation } from 'react-i18next';
import { SkillAvatar } from '../../entities/avatars/SkillAvatar.tsx';
import { InlineMenu, type InlineMenuHandle } from '../menus/InlineMenu.tsx';

interface SkillMentionOptions {
  inputRef: RefObject<HTMLElement | null>;
  skills: LoadedSkill[];
  onSelect?: (slug: string) => void;
}

const CLOSED = { isOpen: false, filter: '', before: '', after: '', position: { x: 0, y: 0 } };

/** A text area doesn't tell where its caret is drawn. */
function guessCaret(field: HTMLElement, textBefore: string) {
  const { left, top, width } = field.getBoundingClientRect();
  const lines = textBefore.split('\n');
  return { x: left + Math.min(lines.at(-1)!.length * 8, width - 100), y: top + lines.length * 20 };
}

/** The "@" menu of a plain text area: skills only, written as "@slug ". */
export function useInlineSkillMention({ inputRef, skills, onSelect }: SkillMentionOptions) {
  const [{ before, after, ...menu }, setState] = useState(CLOSED);
  const close = () => setState(CLOSED);
  const handleInputChange = (value: string, caret: number) => {
    const head = value.slice(0, caret);
    // The "@" must open the text or follow white space, and only word characters or hyphens may
    // stand between it and the caret. So "ada@re" is no mention, and a space after the slug ends
    // one.
    const match = /(?<=^|\s)@([\w-]*)$/.exec(head);
    if (!match || skills.length === 0) return close();
    // Without a mounted field the last position is kept.
    const position = inputRef.current ? guessCaret(inputRef.current, head) : menu.position;
    setState({
      isOpen: true,
      filter: match[1]!,
      before: head.slice(0, match.index),
      after: value.slice(caret),
      position,
    });
  };
  const handleSelect = (slug: string): string => {
    onSelect?.(slug);
    // The halves read below are those of the present render, so closing first doesn't lose them.
    close();
    return `${before}@${slug} ${after}`;
  };
  return { ...menu, handleInputChange, handleSelect, close };
}

interface InlineSkillMentionProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  skills: LoadedSkill[];
  onSelect: (slug: string) => void;
  filter?: string;
  position: { x: number; y: number };
  workspaceId?: string;
}

function SkillMenu({ skills, onOpenChange, onSelect, position, workspaceId }: InlineSkillMentionProps) {
  const { t } = useTranslation();
  const menu = useRef<InlineMenuHandle>(null);
  const [selected, setSelected] = useState(0);
  useEffect(() => {
    const stop = new AbortController();
    // The default is prevented only for keys the menu takes, so that, for instance, a handled
    // Enter adds no line break while letters still reach the field.
    const takeKey = (event: KeyboardEvent) =>
      !event.isComposing && menu.current?.handleKey(event) && event.preventDefault();
    const closeOutside = ({ target }: Event) =>
      !(target as Element).closest('[data-inline-menu]') && onOpenChange(false);
    // The controller itself serves as the options object: the listener reads its signal property,
    // so one abort removes both listeners.
    document.addEventListener('keydown', takeKey, stop);
    document.addEventListener('pointerdown', closeOutside, stop);
    return () => stop.abort();
  }, [onOpenChange]);
  const rows = skills.map((skill) => ({
    id: skill.slug,
    icon: <SkillAvatar skill={skill} size="sm" workspaceId={workspaceId} />,
    label: skill.metadata.name,
    detail: skill.metadata.description,
  }));
  return (
    <InlineMenu
      ref={menu}
      id={useId()}
      name={t('composer.skills')}
      width={280}
      sections={[{ id: 'skills', rows }]}
      caret={{ left: position.x, top: position.y }}
      selected={selected}
      onSelectedChange={setSelected}
      onChoose={({ id }) => {
        onSelect(id);
        onOpenChange(false);
      }}
      onClose={() => onOpenChange(false)}
    />
  );
}

/**
 * The null character keeps a match from running across the two: slug "ab" and name "cd" don't
 * match "bc".
 */
export const filterSkills = (skills: LoadedSkill[], filter: string): LoadedSkill[] =>
  skills.filter(({ slug, metadata }) => `${slug}\0${metadata.name}`.toLowerCase().includes(filter.toLowerCase()));

export function InlineSkillMention({ filter = '', ...props }: InlineSkillMentionProps) {
  const skills = filterSkills(props.skills, filter);
  // The filter as key mounts a new menu for each change of it, which puts the selection back on
  // the first row. With no match nothing is mounted, so no key is caught.
  return props.open && skills.length > 0 && <SkillMenu key={filter} {...props} skills={skills} />;
}
