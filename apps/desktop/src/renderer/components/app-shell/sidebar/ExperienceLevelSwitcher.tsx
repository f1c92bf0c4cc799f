/*
 * Shows the current experience level as a button with a small bar meter, and opens a menu above it
 * to pick another. The level is owned by the caller: a choice goes out through onChange and comes
 * back as the level prop. The button and the choices draw the same meter, each for its own level.
 */
import { cn, DropdownMenuLabel, MenuChoices, PopupMenu } from '@velto/ui';
import { useTranslation } from 'react-i18next';
import {
  EXPERIENCE_LEVELS,
  levelAddsKey,
  levelNameKey,
  type ExperienceLevel,
} from '../../../lib/sidebar/experience-levels.ts';

/**
 * Bars up to the given level are coloured, which needs levels that compare with <= in the order of
 * the list. Heights grow by 2 px: 4, 6 and 8 for the first three. It is hidden from screen
 * readers, as the level's name is given in text or in the button's label.
 */
function LevelMeter({ level }: { level: ExperienceLevel }) {
  return (
    <span aria-hidden className="flex h-5 shrink-0 items-end gap-0.5 py-1">
      {EXPERIENCE_LEVELS.map((step, index) => (
        <span
          key={step}
          className={cn('w-0.5 rounded-[1px]', step <= level ? 'bg-accent' : 'bg-foreground/15')}
          style={{ height: 4 + 2 * index }}
        />
      ))}
    </span>
  );
}

interface ExperienceLevelSwitcherProps {
  level: ExperienceLevel;
  onChange: (level: ExperienceLevel) => void;
  isCollapsed?: boolean;
}

export function ExperienceLevelSwitcher({ level, onChange, isCollapsed }: ExperienceLevelSwitcherProps) {
  const { t } = useTranslation();
  const name = t(levelNameKey(level));
  return (
    <PopupMenu
      trigger={
        <button
          type="button"
          title={`${t('level.title')} — ${name}`}
          aria-label={`${t('level.title')}: ${name}`}
          className="text-muted hover:bg-fill-2 flex h-8 min-w-0 grow items-center gap-2 rounded-md px-[9px] pointer-coarse:h-11"
        >
          <LevelMeter level={level} />
          {!isCollapsed && <span className="truncate">{name}</span>}
        </button>
      }
      side="top"
      minWidth="min-w-68"
    >
      <DropdownMenuLabel>{t('level.title')}</DropdownMenuLabel>
      <MenuChoices
        value={level}
        choices={EXPERIENCE_LEVELS.map((step) => ({
          value: step,
          label: t(levelNameKey(step)),
          icon: <LevelMeter level={step} />,
          description: t(levelAddsKey(step)),
        }))}
        onChange={onChange}
      />
    </PopupMenu>
  );
}
