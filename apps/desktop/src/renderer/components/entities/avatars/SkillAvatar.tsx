/*
 * Looks up a skill's icon by its slug, path and metadata and draws it, with a graduation cap as
 * the fallback.
 */
import type { IconSize } from '@velto/shared/icons/constants';
import type { LoadedSkill } from '@velto/shared/skills/types';
import { GraduationCap } from 'lucide-react';
import { useEntityIcon } from '../../../lib/icons/index.ts';
import { EntityIcon } from '../../ui/entity/entity-icon.tsx';

interface SkillAvatarProps {
  skill: LoadedSkill;
  size?: IconSize;
  /** Fills its parent. */
  fluid?: boolean;
  workspaceId?: string;
  className?: string;
}

/**
 * Size and className travel on in `look`. `fluid` only adds a class to the container, so a size
 * given with it is still passed.
 */
export function SkillAvatar({ skill, fluid, workspaceId = '', ...look }: SkillAvatarProps) {
  const { slug, iconPath, metadata } = skill;
  const icon = useEntityIcon({
    workspaceId,
    entityType: 'skill',
    identifier: slug,
    iconPath,
    iconValue: metadata.icon,
  });
  return (
    <EntityIcon
      icon={icon}
      alt={metadata.name}
      fallbackIcon={GraduationCap}
      containerClassName={fluid ? 'size-full' : undefined}
      {...look}
    />
  );
}
