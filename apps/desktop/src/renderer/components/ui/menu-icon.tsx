/*
 * Looks an icon up by its exported name and draws nothing for an unknown one.
 */
import type { ComponentType } from 'react';
import * as icons from './menu-icons.ts';

/**
 * `Partial` makes a lookup possibly undefined, which forces the check below.
 */
const ICONS: Partial<Record<string, ComponentType<{ className?: string }>>> = icons;

export function MenuIcon({ name, className }: { name: string; className?: string }) {
  const Icon = ICONS[name];
  return Icon ? <Icon className={className} /> : null;
}
