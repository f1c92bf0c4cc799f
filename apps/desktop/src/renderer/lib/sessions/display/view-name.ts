import { ENGLISH } from '@velto/shared/i18n/english';
import type { ViewConfig } from '@velto/shared/views/types';
import type { TFunction } from 'i18next';

const BUILT_IN: Readonly<Record<string, string>> = {
  'view-new': 'view.new',
  'view-plan': 'view.plan',
  'view-explore': 'mode.explore',
  'view-processing': 'view.processing',
};

/** The views that every workspace begins with are translated, until the user gives them names of their own. */
export function getViewName({ id, name }: Pick<ViewConfig, 'id' | 'name'>, t: TFunction): string {
  const key = BUILT_IN[id];
  return key && ENGLISH[key] === name ? t(key) : name;
}
