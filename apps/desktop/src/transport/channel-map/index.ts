import { application } from './application.ts';
import { automation } from './automation.ts';
import { canvas } from './canvas.ts';
import { files } from './files.ts';
import { messaging } from './messaging.ts';
import { onboarding } from './onboarding.ts';
import { organising } from './organising.ts';
import { sessions } from './sessions.ts';
import { settings } from './settings.ts';
import { tools } from './tools.ts';
import { workspaces } from './workspaces.ts';

/** Every operation a page can ask of its servers. `ClientApi` is derived from it. */
export const CHANNEL_MAP = {
  ...sessions,
  ...files,
  ...workspaces,
  ...onboarding,
  ...settings,
  ...application,
  ...tools,
  ...organising,
  ...automation,
  ...canvas,
  ...messaging,
};
